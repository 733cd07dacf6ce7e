// The labels of the files pane's list and previews.
import type { Labels } from '../../ui/i18n.ts'

/**
 * Maps each label key to a pair of texts, Chinese first and English second. `satisfies` checks the
 * shape against `Labels` while the type keeps the exact keys. A `%s` stands for a value passed
 * after the key, as in `t('files_list_failed', workspaceArtifactsError)`, so both texts of a pair
 * need the same number of them in the same order: `files_confirm_translated_save` names the path
 * asked for first and the actual place second in both languages. Callers refer to the keys as
 * plain strings, so a renamed key has to be changed there too.
 */
export const FILES_LABELS = {
  files_title: ['文件', 'Files'],
  files_list_resize: ['调整文件列表宽度', 'Resize the file list'],
  files_loading: ['加载中…', 'Loading…'],
  files_no_workspace: ['未设置工作空间', 'No workspace is set'],
  files_empty_folder: ['此文件夹为空', 'This folder is empty'],
  files_list_failed: ['加载失败：%s', 'Could not load: %s'],
  files_ssh_disconnected: [
    'SSH 未连接，请在工作空间菜单中重新连接远程主机',
    'SSH is not connected. Reconnect to the host from the workspace menu',
  ],
  files_root: ['工作区根目录', 'Workspace root'],
  files_remote: ['远程', 'Remote'],
  files_this_round: ['本轮变更', 'Changed in this round'],
  files_pick_one: ['选择文件查看内容', 'Select a file to see its content'],

  files_path_empty: ['路径为空', 'The path is empty'],
  files_address_outside: ['该远程路径不在当前工作区内（%s）', 'This remote path is outside the workspace (%s)'],
  files_path_outside: ['该路径不在当前远程工作区内（%s）', 'This path is outside the remote workspace (%s)'],
  files_path_is_local: [
    '这是本地路径，而当前工作区在远程主机上：请从左侧文件列表中选择对应文件',
    'This is a local path, but the workspace is on a remote host: pick the file from the list on the left',
  ],
  files_searching_remote: ['正在远程查找…', 'Searching the remote host…'],
  files_candidates_title: ['未在远程找到该路径', 'This path was not found on the remote host'],
  files_candidates_note: [
    '原路径在远程不存在。以下是文件名匹配到的候选，请确认后打开：（选择后会打开该文件，并对它的保存操作保持真实远端路径）',
    'The path does not exist on the remote host. These files match by name. The one you pick is opened, and saved under its real remote path:',
  ],
  files_candidates_cut: [
    '候选过多，仅列出前若干项。可先用搜索定位确切路径。',
    'There are too many matches to list them all. Search for the exact path first.',
  ],
  files_confirm_translated_save: [
    '这个文件是按文件名匹配打开的，不是原路径。\n\n原路径：%s\n实际位置：%s\n\n确认保存到这个文件？',
    'This file was matched by its name; it is not the path that was asked for.\n\nAsked for: %s\nActual place: %s\n\nSave to this file?',
  ],

  files_deleted: ['文件已删除，无法预览：%s', 'The file was deleted and can’t be shown: %s'],
  files_read_failed: ['读取失败: %s', 'Could not read: %s'],
  files_from_worktree: [
    '文件尚未应用到工作区，以下是 Plan worktree 里的内容',
    'Not applied yet: this is the text in the plan’s worktree',
  ],
  files_from_trace: [
    '文件已不在磁盘上，这是本会话最后写入的内容。',
    'The file is no longer on disk. This is what the conversation last wrote to it.',
  ],

  files_image_hint: ['图片只读预览', 'Picture, read-only'],
  files_image_cut: ['图片过大，无法完整加载预览', 'The picture is too large to load whole'],
  files_image_too_large: ['图片过大，无法在应用内预览', 'The picture is too large to show here'],
  files_image_undecodable: ['当前环境无法解码此图片格式', 'This picture can’t be decoded here'],
  files_pdf_hint: ['PDF 只读预览', 'PDF, read-only'],
  files_pdf_cut: ['文件过大，无法完整加载预览', 'The file is too large to load whole'],
  files_pdf_too_large: ['PDF 过大，无法在应用内预览', 'The PDF is too large to show here'],
  files_docx_hint: ['Word 只读预览', 'Word, read-only'],
  files_xlsx_hint: ['Excel 只读预览', 'Excel, read-only'],
  files_docx_leaves_out: [
    '只显示正文：修订一律按已接受显示，批注、页眉和页脚不显示。',
    'Only the text: tracked changes are shown as if accepted, comments, headers and footers not at all.',
  ],
  files_xlsx_leaves_out: [
    '只显示第一个工作表，这个文件还有其他工作表。',
    'Only the first sheet is shown. This file has others.',
  ],
  files_docx_missing: ['Word 预览组件未加载', 'The Word preview did not load'],
  files_xlsx_missing: ['Excel 预览组件未加载', 'The Excel preview did not load'],
  files_document_cut: [
    '文件过大，仅加载部分内容，预览可能不完整',
    'The file is too large and was loaded in part; the preview may be incomplete',
  ],
  files_too_long: ['转换太久，已放弃；请用其他程序打开', 'It took too long to convert. Open it in another program'],
  files_damaged: ['文件已损坏或不是 %s 格式', 'the file is damaged or not in %s format'],
  files_empty_document: ['（空文档）', '(empty document)'],
  files_empty_workbook: ['（空工作簿）', '(empty workbook)'],
  files_video_hint: ['视频只读预览', 'Video, read-only'],
  files_audio_hint: ['音频只读预览', 'Audio, read-only'],
  files_office_hint: ['Office 文件', 'Office file'],
  files_office_unshown: [
    '这里显示不了这种文件，请用默认程序打开',
    'Such a file can’t be shown here. Open it in its app',
  ],
  files_own_program: ['用默认程序打开', 'Open in its app'],
  files_system_player: ['用系统播放器打开', 'Open in the system player'],
  files_unplayable: [
    '应用内播不了这个文件（编码不支持或文件读不到），可用系统播放器打开',
    'This file can’t be played here (its encoding is not supported or it can’t be read). Try the system player',
  ],
} satisfies Labels
