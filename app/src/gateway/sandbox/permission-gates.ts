// What the user's permissions let the gateway's methods do.
import { codedError } from '../../foundation/base/coded-error.ts'
import type { RpcHandlerContext } from '../handler-context.ts'

export type PermissionGates = ReturnType<typeof createPermissionGates>

/**
 * Each gate asks `ctx` for the permissions when it is called, so the gates can be made once and
 * still follow a later change.
 */
export function createPermissionGates(ctx: RpcHandlerContext) {
  function assertHostEnabled() {
    if (!ctx.getPermissions().hostControl) throw codedError('HOST_DISABLED', '本机控制未启用')
  }

  // With `hostControl` off this gate reports `FS_READ_DISABLED`, whereas the write gate reports
  // `HOST_DISABLED`, because here both flags share one test.
  function assertFsReadEnabled() {
    const { hostControl, fsRead } = ctx.getPermissions()
    if (!hostControl || !fsRead) throw codedError('FS_READ_DISABLED', '文件读取未授权')
  }

  function assertFsWriteEnabled() {
    assertHostEnabled()
    if (!ctx.getPermissions().fsWrite) throw codedError('FS_WRITE_DISABLED', '文件写入未授权')
  }

  /** The web does not depend on the control of this machine. */
  function assertWebFetchEnabled() {
    // Only a stored `false` closes this gate; a flag kept as `null` passes here, but would stop a
    // write.
    if (ctx.getPermissions().webFetch === false) throw codedError('WEB_FETCH_DISABLED', '联网抓取未授权')
  }

  // Returns the browser, so a caller needs no null test of its own. The permissions come first: a
  // switched-off browser is reported as disabled even when the service is absent too.
  function assertBrowserEnabled() {
    assertHostEnabled()
    if (ctx.getPermissions().browserAutomation === false) throw codedError('BROWSER_DISABLED', '浏览器自动化未授权')
    const browser = ctx.getBrowser()
    if (!browser) throw codedError('BROWSER_UNAVAILABLE', '浏览器服务未初始化')
    return browser
  }

  function assertOsControlEnabled() {
    assertHostEnabled()
    if (!ctx.getPermissions().osControl)
      throw codedError('OS_CONTROL_DISABLED', '电脑控制未启用：请在 设置 → 权限 打开「启用电脑控制」', {
        retryable: false,
        suggestedFix: '不要重试；告知用户到设置页开启电脑控制后再继续。',
      })
    const computer = ctx.getComputer()
    if (!computer) throw codedError('COMPUTER_UNAVAILABLE', '电脑控制服务未初始化')
    return computer
  }

  return {
    assertHostEnabled,
    assertFsReadEnabled,
    assertFsWriteEnabled,
    assertWebFetchEnabled,
    assertBrowserEnabled,
    assertOsControlEnabled,
  }
}
