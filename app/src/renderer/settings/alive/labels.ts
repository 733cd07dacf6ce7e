// The labels of the heartbeat's settings pages.
import type { Labels } from '../../ui/i18n.ts'

export const ALIVE_SETTINGS_LABELS = {
  settings_mimicry: ['拟态', 'Mimicry'],
  settings_alive_setup: ['设定', 'Setup'],
  settings_alive_log: ['日志', 'Log'],
  alive_heading: ['生命感', 'Life'],
  alive_intro: [
    '让 agent 在两次对话之间仍有内部状态：常驻心跳、四个相位、张力越线时会自己醒，醒来后由模型自己决定做不做（也可以拒绝）。它不是另一个助手，不接管你的对话，也不是产品功能。',
    'Gives the agent an inner state between your conversations: a heartbeat, four phases, and a tension that wakes it. Once awake, the model decides whether to do anything, and may refuse. It is not a second assistant, does not take over your conversations, and is not a product feature.',
  ],
  alive_enable: ['启用生命感', 'Turn on Life'],
  alive_enable_note: [
    '关掉 = 停表（体征保留，重新打开会接着走），不是清空。心跳间隔 300 秒，唤醒轮默认只读。',
    'Off stops the clock and keeps the vitals. It beats every 300 seconds, and by default only reads when it wakes.',
  ],
  alive_started: ['已开始跳动', 'It is beating'],
  alive_paused: ['已停表（体征保留，重新打开会接着走）', 'Stopped; the vitals are kept'],
  alive_switch_failed: ['切换失败：%s', 'Could not switch: %s'],
  alive_save: ['保存', 'Save'],
  alive_saved: ['已保存', 'Saved'],
  alive_saved_cut: ['已保存（超出字数上限的部分已截掉）', 'Saved, but cut at the length limit'],

  alive_model: ['它用哪个模型', 'Its model'],
  alive_model_name: ['生命模式唤醒轮用哪个模型', 'Model of wake turns'],
  alive_model_auto: ['跟随默认（Auto）', 'Follow the default (Auto)'],
  alive_model_gone: ['原绑定（当前不可选）：%s', 'Earlier choice (not available): %s'],
  alive_model_missing: [
    '绑定的模型现在解析不到（%s）：可能被删或停用了。唤醒轮会明确失败并记一条 WAKE_ERROR —— 换一个，或选回「跟随默认」。',
    'The chosen model (%s) was removed or disabled, so every wake will fail. Choose another, or follow the default.',
  ],
  alive_model_bound: ['唤醒轮用 %s', 'Wake turns use %s'],
  alive_model_default: ['跟随默认（现在解析到 %s）', 'Follows the default (now %s)'],
  alive_model_unknown: ['未知', 'unknown'],
  alive_model_sees: ['能看图', 'sees images'],
  alive_model_reads: ['只能读文字', 'reads text only'],
  alive_model_blind: [
    '：看图开关开着，但这个模型没标成「全模态」，醒来时不会给图（会在状态里写明）。',
    ': a first look is on, but this model is not marked as multimodal, so it gets no picture and is told why.',
  ],

  alive_power: ['它醒来能做什么', 'What it may do when awake'],
  alive_power_name: ['生命模式唤醒轮的权力档', 'Power of wake turns'],
  alive_tier_read: ['1 级 · 只读（默认）', 'Level 1 · Read only (default)'],
  alive_tier_write: ['2 级 · 可改文件', 'Level 2 · Change files'],
  alive_tier_exec: ['3 级 · 可改文件 + 跑命令 + 联网', 'Level 3 · Files, commands and the web'],
  alive_tier_read_means: [
    '能读、能看、能听、能说、能写自己的抽屉，不动别的文件',
    'reads, looks, listens, speaks and writes its drawer',
  ],
  alive_tier_write_means: ['只能在下面那个目录里改，每轮有次数上限', 'only in the folder below, a few times a turn'],
  alive_tier_exec_means: ['只能在那个目录里动手，改动 / 命令各有每轮上限', 'only in that folder, a few of each a turn'],
  alive_power_harmless: [
    '%s：它醒来能读文件、看一眼、说一句、往自己的抽屉写一行 —— 不会改你的任何东西。',
    '%s: it can read files, take a look, say a sentence and add a line to its drawer. It changes nothing of yours.',
  ],
  alive_power_web: ['（web_search / web_fetch 都在这一档）', ' (with web_search and web_fetch)'],
  alive_power_acts: [
    '当前：%s。它会在你不在时**真的动手**，每次改动/命令都会记进「拟态 → 日志」（改了哪个文件、跑了哪条命令）；越出根目录、超次数、需要你当场同意的操作都会被直接拒（后台不排队等审批）。',
    'Now: %s. It will really act while you are away; every change and command goes into Mimicry → Log. Whatever leaves the folder, passes the count or needs your approval is refused at once.',
  ],
  alive_root: ['允许它动的根目录', 'The folder that it may change'],
  alive_root_placeholder: ['留空 = 它自己的抽屉（alive/workspace）', 'Empty: its own drawer (alive/workspace)'],
  alive_root_pick: ['选择…', 'Choose…'],
  alive_root_pick_tip: [
    '选一个目录：选中即写成它的根目录并保存（不用手打路径）',
    'Choose a folder; it is saved at once',
  ],
  alive_root_pick_failed: ['打开目录选择失败：%s', 'Could not open the folder chooser: %s'],
  alive_root_missing: [
    '根目录不存在或不可用：%s —— 这一档现在动不了任何文件，点「选择…」换个目录或先把它建好。',
    'The folder %s does not exist, so it can change nothing. Choose another, or create it.',
  ],
  alive_root_in_effect: ['实际生效的根：%s', 'In effect: %s'],
  alive_root_default: ['（默认：它自己的抽屉）', ' (its own drawer)'],

  alive_state: ['当前状态', 'Present state'],
  alive_wake_once: ['现在叫醒它一次', 'Wake it now'],
  alive_wake_once_tip: [
    '跳过张力门限，立刻跑一轮唤醒（调试 / 演示用；事件里会记 trigger=manual，不算它自己醒的）',
    'Runs one wake turn whatever the tension; it is recorded as manual',
  ],
  alive_waking: ['叫醒了，这一轮要跑十几秒到几十秒…', 'It is awake; this takes up to a minute…'],
  alive_woken: ['这一轮跑完了：看下面日志里它的决定', 'The turn has ended; its decision is in the log'],
  alive_not_woken: ['没醒：%s', 'It did not wake: %s'],
  alive_wake_failed: ['叫醒失败：%s', 'Could not wake it: %s'],
  alive_reset: ['重新开始', 'Start over'],
  alive_reset_done: ['体征已清空（下次打开开关会重新出生）', 'The vitals are cleared; it will be born anew'],
  alive_reset_failed: ['清除失败：%s', 'Could not clear: %s'],
  alive_trend: ['趋势（最近 7 天）', 'Trend (last 7 days)'],
  alive_trend_note: ['悬浮曲线看某一刻的读数。', 'Point at the curve to read one moment.'],

  alive_senses: ['感官', 'Senses'],
  alive_sense_on: ['已打开：%s', 'On: %s'],
  alive_sense_off: ['已关闭：%s', 'Off: %s'],
  alive_drawer: ['抽屉：允许它往自己的 note.md 写一行', 'Drawer: let it add lines to its own note.md'],
  alive_drawer_note: [
    '只写它自己的目录（<userData>/alive/workspace/note.md），碰不到你的文件。你在这里能看到它写了什么，但它不知道你在读 —— 这条很关键。',
    'Only <userData>/alive/workspace/note.md, none of your files. You can read what it writes, and it does not know that you do, which matters.',
  ],
  alive_eyes: ['眼睛：允许它看一眼现实', 'Eyes: let it look at the real world'],
  alive_eyes_note: [
    '拍一张现实画面（手机摄像头或本机 UVC）。',
    'One picture from the phone’s or this computer’s camera. ',
  ],
  alive_eyes_lock: [
    '还需要在「设置 → 权限」里把对应摄像头打开',
    'That camera must also be on under Settings → Permissions',
  ],
  alive_eyes_locks: [
    ' —— 两道锁都开才看得见，画面不落盘。',
    ': it sees only with both locks open. No picture is stored.',
  ],
  alive_eyes_locked: [
    '待授权：「设置 → 权限」里的「手机摄像头」和「本机摄像头」都关着，所以它其实看不到（两道锁）。',
    'Both cameras are off under Settings → Permissions, so it sees nothing yet.',
  ],
  alive_eyes_granted: ['已授权：%s', 'Permitted: %s'],
  alive_phone_camera: ['手机摄像头', 'phone camera'],
  alive_local_camera: ['本机摄像头', 'this computer’s camera'],
  alive_camera_name: ['它用哪颗摄像头看', 'Camera that it looks through'],
  alive_mic_name: ['它用哪只麦克风听', 'Microphone that it listens through'],
  alive_devices_refresh: ['刷新设备', 'Refresh devices'],
  alive_devices_failed: ['枚举设备失败：%s', 'Could not list the devices: %s'],
  alive_device_auto: ['默认（自动挑：%s）', 'Default (picks %s)'],
  alive_device_gone: ['%s（未找到）', '%s (not found)'],
  alive_no_microphones: ['没有枚举到麦克风（先确认 ffmpeg）', 'No microphone found (is ffmpeg installed?)'],
  alive_no_cameras: ['没有枚举到摄像头', 'No camera found'],
  alive_open_permissions: ['去开摄像头权限', 'Camera permissions'],
  alive_voice: ['嘴与耳：允许它说一句、听几秒', 'Mouth and ears: let it say a sentence and listen for seconds'],
  alive_voice_note: [
    '说：合成语音直接播放，不落盘；听：最多 15 秒，转成文字后立刻删音频。需要「设置 → 定义模型」配好，并且本机有 ffmpeg/ffplay。',
    'Speech is played and not kept. It listens for at most 15 seconds, and the audio is deleted once it is text. Needs speech models under Settings → Custom models, and ffmpeg with ffplay.',
  ],
  alive_voice_ready: [
    '依赖齐了：ffmpeg ✓ · ffplay ✓ · 转写 ✓ · 合成 ✓',
    'Ready: ffmpeg ✓ · ffplay ✓ · transcription ✓ · speech ✓',
  ],
  alive_voice_lacks: ['嘴与耳现在用不了：%s', 'It can’t speak or listen yet: %s'],
  alive_spontaneous: [
    '允许它主动开口（没人说话时也能出声/收音，默认关）',
    'Let it speak and listen unasked (off by default)',
  ],
  alive_quota: ['已允许：今天主动开口 %d/%d 次', 'Allowed: %d of %d uses today'],
  alive_quota_last: [' · 上次 %s', ' · last at %s'],
  alive_quota_gap: ['（两次之间至少 %d 分钟）', ' (at least %d minutes apart)'],
  alive_quota_off: [
    '现在关着：它不会在没人说话时突然出声或开麦。',
    'Off: it will not speak up or open the microphone by itself.',
  ],

  alive_look: ['醒来时先看一眼', 'A first look on waking'],
  alive_look_intro: [
    '它每次自己醒来时，先拿到一点外部事实：最近这台机器上在做什么（自动，只读记忆），以及下面两项你允许它看的画面。画面直接作为那一轮的输入发给模型，',
    'At each wake it is told what went on lately on this machine, and is shown the pictures that you allow below. They go to the model with that turn and are ',
  ],
  alive_look_unstored: ['不落盘', 'never stored'],
  alive_look_default: ['；默认都关。', '. Both are off by default.'],
  alive_look_camera: ['醒来时用本机摄像头拍一帧', 'Take one frame with this computer’s camera'],
  alive_look_needs_eyes: ['还差：「眼睛」这个感官要一起打开。', 'Still needed: the Eyes sense.'],
  alive_look_needs_camera: [
    '还差：「设置 → 权限 → 本机摄像头」没打开。',
    'Still needed: this computer’s camera under Settings → Permissions.',
  ],
  alive_look_camera_on: [
    '会用它自己醒来那一刻的一帧（画面不落盘）。',
    'It gets one frame of the moment when it wakes.',
  ],
  alive_look_camera_off: ['打开后，它每次醒来都会先看一眼现场。', 'When on, it looks at the room each time it wakes.'],
  alive_look_screen: ['醒来时截一张屏幕', 'Take one screenshot'],
  alive_look_needs_control: [
    '还差：「设置 → 权限 → 电脑控制」没打开（截屏与 computer 工具同一份授权）。',
    'Still needed: computer control under Settings → Permissions.',
  ],
  alive_look_screen_on: [
    '会截主屏一张（画面不落盘；屏幕内容会随这一轮发给模型）。',
    'What the main screen shows is sent to the model with that turn.',
  ],
  alive_look_screen_off: [
    '打开后，它每次醒来都会截主屏一张。',
    'When on, it captures the main screen each time it wakes.',
  ],

  alive_log_tabs: ['事件 / 抽屉', 'Events / drawer'],
  alive_log_refreshed: ['已刷新 %s', 'Refreshed at %s'],
  alive_log_intro: [
    '它每次醒来做了什么：醒了（WAKE）、看了什么（EYE）、说了/听了（SPEAK / LISTEN）、决定（ACT / DEFER / REFUSE）、动了手（ACTION）、这一轮花了多少 token。只管「做了什么」，不管「为什么」—— 理由留在它自己那里。',
    'What it did at each wake: what it looked at, said, heard, decided and changed, and the tokens that it spent. Only what, never why: its reasons stay with it.',
  ],
  alive_log_footnote: [
    '滚动窗口有上限（`agent-limits.aliveDecisionsKeep` / 事件文件按行裁剪），老事件会被裁掉。',
    'The log is of limited length: old events are dropped.',
  ],
  alive_log_drawer: [
    '它愿意写才写的几行（<userData>/alive/workspace/note.md）。只读、只追加；它不知道你在读这里 —— 所以别把它当汇报。',
    'The lines that it chose to write (<userData>/alive/workspace/note.md). It does not know that you read them, so they are no report.',
  ],
} satisfies Labels
