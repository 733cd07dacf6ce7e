// The labels of the browser pane.
import type { Labels } from '../../ui/i18n.ts'

/**
 * Holds the pane's wording as pairs, Chinese first and English second, so the order inside a pair
 * decides which language a reader gets. The keys are what the code passes to t, and `satisfies
 * Labels` checks the pairs' shape while the exact key names stay known to the type checker. A %s
 * marks where the caller's value belongs: the chip passes a size such as 800×600 for "Viewport
 * %s", and a tab that is not loaded yet passes its name for the tooltip. Both texts of a pair need
 * the same %s, or one language loses the value.
 */
export const BROWSER_LABELS = {
  browser_title: ['浏览器', 'Browser'],
  browser_toolbar: ['浏览器导航', 'Browser navigation'],
  browser_back: ['后退', 'Back'],
  browser_forward: ['前进', 'Forward'],
  browser_reload: ['刷新', 'Reload'],
  browser_address: ['地址', 'Address'],
  browser_url_placeholder: ['https://… 或 index.html', 'https://… or index.html'],
  browser_new_tab_placeholder: ['新标签页地址，回车打开', 'Address of the new tab, then Enter'],
  browser_view: ['浏览器视图', 'Browser view'],
  browser_empty: [
    '输入网址或工作区文件，Agent 打开的网页也显示在这里',
    'Enter an address or a workspace file. The agent’s pages appear here too',
  ],

  browser_headed: ['Playwright 可见窗口', 'Playwright window'],
  browser_headed_off: ['Playwright 可见窗口（后备引擎）', 'Show the window of Playwright (the fallback engine)'],
  browser_headed_on: ['Playwright 可见窗口已开启', 'The window of Playwright is shown'],

  browser_ready: ['就绪', 'Ready'],
  browser_loading: ['加载中…', 'Loading…'],
  browser_blank: ['未渲染', 'Not rendered'],
  browser_blank_tip: [
    '画面全黑且页面无可见内容（确认未渲染），已尝试重绘恢复',
    'The picture is black and the page has no visible content. It was drawn again without success',
  ],
  browser_load_failed: ['加载失败', 'Failed to load'],

  browser_viewport: ['视口 %s', 'Viewport %s'],
  browser_viewport_tip: [
    '页面正按设备仿真视口 %s 渲染：面板比它小就会被裁掉、也没有滚动条。点一下还原为面板尺寸。',
    'The page is rendered at an emulated %s; a smaller pane cuts it off. Click to go back to the size of the pane.',
  ],
  browser_viewport_reset: ['已还原视口', 'Viewport reset'],
  browser_viewport_reset_body: ['页面回到面板尺寸渲染', 'The page has the size of the pane again'],

  browser_tabs: ['浏览器标签', 'Browser tabs'],
  browser_new_tab: ['新标签页', 'New tab'],
  browser_close_tab: ['关闭标签', 'Close tab'],
  browser_tab_pending: ['待打开', 'Not opened yet'],
  browser_tab_pending_tip: ['%s（待打开，点击后加载）', '%s (click to load it)'],
  browser_tab_blank: ['空白页', 'Blank page'],

  browser_open_failed: ['打开网页失败', 'Could not open the page'],
  browser_action_failed: ['浏览器操作失败', 'The browser could not do that'],
  browser_no_back: ['无法后退（历史记录为空）', 'There is no page to go back to'],
  browser_sends_form: [
    '这个页面是提交表单后的结果，重新加载会再提交一次，因此没有执行',
    'This page answers a form. To load it again would send the form again, so it was left as it is',
  ],
  browser_no_forward: ['无法前进（历史记录为空）', 'There is no page to go forward to'],
  browser_configure_failed: ['Playwright 配置失败', 'Could not configure Playwright'],
  browser_viewport_failed: ['还原视口失败', 'Could not reset the viewport'],
  browser_new_tab_failed: ['新建标签失败', 'Could not open a tab'],
  browser_switch_tab_failed: ['切换标签失败', 'Could not switch to the tab'],
  browser_close_tab_failed: ['关闭标签失败', 'Could not close the tab'],
} satisfies Labels
