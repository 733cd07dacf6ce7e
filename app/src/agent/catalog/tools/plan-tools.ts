// Schemas of the tools that manage stored plans, scheduled ones and those that pursue a goal.
import { array, boolean, object, string, tool, when } from './params.ts'

/**
 * One schema object shared by `plan_run`, `plan_cancel`, `plan_update` and `plan_set_enabled`.
 * Changing its text changes all four, and so would mutating the object. `plan_delete` has a text
 * of its own.
 */
const PLAN_ID = string('计划 id（先用 plan_list 取）')
/**
 * Condition for `when` that tests whether the key `goal` is there, not what it holds.
 * `plan_create` uses it twice: once to demand what a goal plan needs, once to forbid the time
 * rules. When `goal` is absent, both clauses drop out and a timed plan is judged without them.
 */
const hasGoal = { required: ['goal'] }

/**
 * In `plan_create`, `{ goal: { objective, checks: [] }, prompt }` passes, since an empty list is
 * the unverified mode; adding `onceAt` makes it fail. Without a goal, `description` alone is
 * enough, as the time rule can be inferred from it. `plan_update` needs at least one real change
 * next to `id`: `{ id }` fails and `{ id, name }` passes. There `description` counts as no change
 * and is refused unless `prompt` comes with it, and `rrule` and `onceAt` exclude each other.
 * Deleting loses the run records, disabling keeps them, and cancelling ends just the current run;
 * the texts must keep these three apart.
 */
export const PLAN_TOOLS = [
  tool(
    'plan_create',
    { offered: 'plans', changes: 'computer' },
    [
      '创建一个计划，写入 plans.json。两种形式二选一：',
      '1. 定时型（RRULE）：能确定时间规则时，直接给 rrule 或 onceAt（确定、不再二次解析）；只有拿到的是自然语言、定不出时间规则时，才两个都不给，由解析器推断。',
      '2. 目标型（给 goal）：没有时间规则、「一直做到某个条件成立」的长任务。计划会自己一轮接一轮地继续，每轮由你运行目标的检查，直到申请完成或预算用完。',
      '用户说「每天几点做某事，发到当前对话」时，计划会投递到当前会话（不会发到企业微信等聊天群）。',
    ].join('\n'),
    {
      name: string('计划名称（简短中文）'),
      goal: object(
        '目标型计划（一直做到 X 成立）；给了它就不要再给 rrule / onceAt。objective 是一句话说清什么状态算达成，会写进每一轮的交接文本。检查命令决定「做没做完」能不能由机器核对，所以先和用户商定一条**现在失败、做完才通过**的命令。确实没有可执行的检查（例如主观目标）时传空数组 checks: []，即未验证模式：照样跑，但完成申请不会被代码核对。预算（轮数、时长）不在这里设：按默认值走，用户可以在「定时任务 → 目标」里改。',
        {
          properties: {
            objective: string(
              '一句话说清什么状态算达成（每轮交接的第一行就是它）；与 goal_start 的 objective 同义；不要写成检查命令',
            ),
            checks: array(
              { type: 'string' },
              '每项一条检查命令，原样执行，退出码 0 = 通过（如 npm test、npm run build）；不要夹带说明文字，也不要把几条命令拼成一项',
            ),
            cwd: string('检查命令的工作目录（可选，留空 = 计划运行的工作空间）'),
          },
          required: ['objective', 'checks'],
        },
      ),
      rrule: string(
        'iCalendar RRULE，不含 RRULE: 前缀，与 onceAt 二选一。每天 9:00：FREQ=DAILY;BYHOUR=9;BYMINUTE=0；每周一 9:00：FREQ=WEEKLY;BYDAY=MO;BYHOUR=9;BYMINUTE=0；每 30 分钟：FREQ=MINUTELY;INTERVAL=30；每 2 小时：FREQ=HOURLY;INTERVAL=2；总共只跑 5 次就在末尾加 ;COUNT=5；隔周等要从哪天算起，就在最前面加 DTSTART=20260528;',
      ),
      onceAt: string('只跑一次的本地时间，ISO8601 格式，与 rrule 二选一，例 2026-05-26T09:00:00'),
      prompt: string('计划要执行的完整任务说明：定时型写到点要做什么；目标型写什么状态算达成，它是每一轮交接的依据'),
      description: string('用户对定时任务的完整描述（自然语言兜底，缺 rrule/onceAt 时据此解析）'),
      skillIds: array({ type: 'string' }, '可选关联技能 id 或名称列表；执行时只看得到这些技能'),
      todos: array({ type: 'string' }, '可选 TODO 清单，每项是一个可执行检查项'),
      workspace: string('可选：计划运行的工作空间（本地绝对路径，例 D:\\projects\\shop）；留空 = 当前会话的工作空间'),
    },
    {
      required: [],
      allOf: [
        when(hasGoal, { required: ['prompt'], properties: { goal: { required: ['objective', 'checks'] } } }),
        when(hasGoal, { not: { anyOf: [{ required: ['rrule'] }, { required: ['onceAt'] }] } }),
      ],
    },
  ),
  tool(
    'plan_list',
    { offered: 'plans', changes: 'nothing' },
    '列出所有已保存的计划（定时型和目标型）。目标型还会给出已跑轮数、声明的检查、最近一次检查事实，以及是否已经收口（outcome）。',
    {},
  ),
  tool(
    'plan_delete',
    { offered: 'plans', changes: 'computer' },
    '按 id 删除计划（含目标型）。运行记录也会一并删除：只想让它不再跑、保留已有事实，用 plan_set_enabled(false)；只想停掉当前这次运行，用 plan_cancel。',
    { id: string('计划 id') },
    { required: ['id'] },
  ),
  tool(
    'plan_run',
    { offered: 'plans', changes: 'computer' },
    '现在就手动运行一次指定计划（等同界面上的「立即运行」，不等定时时间）。运行是异步的：启动后结果会出现在计划绑定的会话里，不要在这里等它。',
    { id: PLAN_ID },
    { required: ['id'] },
  ),
  tool(
    'plan_cancel',
    { offered: 'plans', changes: 'apart' }, // it would wait for the very run that it stops
    '停掉某个计划正在进行的这次运行；计划本身保留，下次到点照常触发。只在用户明确要停时使用，不要顺手拿它清理后台任务。',
    { id: PLAN_ID },
    { required: ['id'] },
  ),
  tool(
    'plan_update',
    { offered: 'plans', changes: 'computer' },
    [
      '修改已有计划（定时型或目标型）：**给了什么就改什么，没给的字段保持原样**。',
      '用途：用户说「把那个计划改到每天 10 点」「换一条验收命令」「项目路径变了」。运行状态（已跑轮数、检查事实、收口结论）不受影响：那是计划自己的账本，不能被表单覆盖。',
      '用户在计划的对话里说了以后都算数的话（「低于 400 才告诉我」），也用它写进 prompt。',
      '想让计划停跑但保留事实，用 plan_set_enabled(false)，不要用 plan_delete（会连记录一起删）。',
    ].join('\n'),
    {
      id: PLAN_ID,
      name: string('改名称'),
      prompt: string('改任务说明（每轮交接班的依据）；todos 里因此不对的步骤要一起改'),
      rrule: string('改定时规则（写法同 plan_create）；与 onceAt 互斥，给了它就等于改成「按规则重复」'),
      onceAt: string('改成只跑一次的 ISO8601 本地时间，以后不再重复；与 rrule 互斥'),
      goal: object('改目标型计划的验收面（objective + checks 都要给；只换检查也要带上 objective）', {
        properties: {
          objective: string('一句话说清「什么状态算达成」'),
          checks: array({ type: 'string' }, '每项一条检查命令（原样执行，退出码 0 = 通过）'),
          cwd: string('检查命令的工作目录（可选）'),
        },
        required: ['objective', 'checks'],
      }),
      skillIds: array({ type: 'string' }, '整体替换关联技能'),
      todos: array({ type: 'string' }, '整体替换 TODO 清单'),
      workspace: string('改执行时的工作空间（本地绝对路径）；传空串 = 不再指定'),
    },
    {
      required: ['id'],
      anyOf: [
        { required: ['name'] },
        { required: ['prompt'] },
        { required: ['rrule'] },
        { required: ['onceAt'] },
        { required: ['goal'] },
        { required: ['skillIds'] },
        { required: ['todos'] },
        { required: ['workspace'] },
      ],
      allOf: [
        when({ required: ['description'] }, { required: ['prompt'] }), // as in plan_create: it would change nothing here
        when({ required: ['rrule'] }, { not: { required: ['onceAt'] } }),
        when({ required: ['onceAt'] }, { not: { required: ['rrule'] } }),
      ],
    },
  ),
  tool(
    'plan_set_enabled',
    { offered: 'plans', changes: 'computer' },
    [
      '启用或停用一个计划。停用 = 到点不再触发，但计划、已跑轮数、检查事实都保留，随时可以再启用；它既不是 plan_delete（连记录一起删），也不是 plan_cancel（只停当前这次运行）。',
      '目标型计划暂时不想跑、以后可能还要，就用它停用，不要删除。',
    ].join('\n'),
    { id: PLAN_ID, enabled: boolean('true = 启用，false = 停用') },
    { required: ['id', 'enabled'] },
  ),
]
