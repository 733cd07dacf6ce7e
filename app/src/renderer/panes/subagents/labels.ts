// The labels of the trace pane.
import type { Labels } from '../../ui/i18n.ts'

/**
 * Holds the texts of the trace pane as pairs, Chinese first and English second, under the keys
 * that the graph and the tabs hand to t(). Callers pass the values in the order of the
 * placeholders, as with lanes, spans and tools for trace_graph_totals, so both texts of a pair
 * need the same placeholders in the same order. The duration in trace_graph_wall is a %s because
 * it arrives already formatted. The satisfies clause checks the shape of the table and still keeps
 * its exact keys in the type.
 */
export const TRACE_PANE_LABELS = {
  trace_pane_title: ['轨迹', 'Trace'],
  trace_pane_modes: ['轨迹视图', 'View of the trace'],
  trace_mode_subagents: ['子代理', 'Sub-agents'],
  trace_mode_subagents_tooltip: [
    '本次运行派发的子代理，以及每个的完整思考过程',
    'The sub-agents of this run, each with its whole thinking',
  ],
  trace_mode_graph: ['轨迹图', 'Graph'],
  subagents_tabs: ['本次运行的子代理', 'The sub-agents of this run'],
  subagents_running: ['%d 个 · %d 运行中', '%d · %d running'],
  subagents_ended: ['%d 个 · 已结束', '%d · ended'],
  subagents_parallel: ['并发', 'Parallel'],
  subagents_none: ['本次运行没有子代理', 'This run has no sub-agents'],
  subagents_none_hint: [
    '协调者派发子 Agent 后，它们的完整思考过程会出现在这里',
    'When the agent sends out sub-agents, their thinking appears here',
  ],
  trace_graph_none: ['这次运行还没有可画的轨迹', 'There is nothing to draw yet'],
  trace_graph_none_hint: [
    '发一条消息后，主线与派发出去的子 Agent 会按时间画在这里。',
    'Send a message, and the run and its sub-agents are drawn here along their time.',
  ],
  trace_graph_picture: [
    '本次运行的轨迹：斜向主线与分布在两侧的子 Agent 支路',
    'The trace of this run: a diagonal main line, with the sub-agents as branches on both sides',
  ],
  trace_graph_hint: ['滚轮缩放 · 按住拖动平移 · 双击复位', 'Wheel to zoom · drag to pan · double-click to reset'],
  trace_graph_totals: ['%d 条支路 · %d 个节点 · 工具 %d', 'Lanes %d · nodes %d · tools %d'],
  trace_graph_failures: ['失败 %d', 'failed %d'],
  trace_graph_untimed: ['无时间戳（老数据未记录起止），按顺序排列', 'no times were recorded, shown in sequence'],
  trace_graph_wall: ['墙钟 %s', 'took %s'],
  trace_graph_main: ['主线（主线）', 'Main line'],
  trace_node_round: ['第 %d 轮', 'Round %d'],
  trace_node_tools: ['%d 次工具', 'tool calls: %d'],
  trace_node_failures: ['%d 次失败', 'failed: %d'],
  trace_node_running: ['进行中', 'running'],
  trace_node_untimed: ['未记到时间', 'no time recorded'],
} satisfies Labels
