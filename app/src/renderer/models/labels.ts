// Labels of the models and of their settings' way to the file.
import type { Labels } from '../ui/i18n.ts'

/**
 * Gives the Chinese and then the English text for models and for trouble with their settings.
 * `MODALITY_LABELS` refers to the modality keys by name, so the two must be changed together. Only
 * speech and synthesis have a separate short form; the others use one text for both.
 */
export const MODELS_LABELS = {
  modality_text: ['文本', 'Text'],
  modality_vision: ['全模态', 'Multimodal'],
  modality_speech: ['语音转写', 'Speech transcription'],
  modality_speech_short: ['转写', 'Transcription'],
  modality_tts: ['语音合成', 'Speech synthesis'],
  modality_tts_short: ['合成', 'Synthesis'],
  supplier_unnamed: ['供应商', 'Supplier'],
  custom_model_owner: ['自定义', 'Custom'],
  model_settings_load_failed: ['模型设置读取失败', 'The model settings could not be read'],
  model_settings_save_failed: ['模型设置未保存', 'The model settings were not saved'],
  model_settings_no_answer: ['主进程没有应答', 'The main process gave no answer'],
  model_settings_not_loaded: [
    '启动时未能读取模型设置，保存会覆盖原有内容。请重新打开窗口后再试。',
    'They could not be read at start, so saving would overwrite them. Reopen the window and try again.',
  ],
} satisfies Labels
