// Sorts the failures of an installation by what repairs them.
import { codedError } from '../../../foundation/base/coded-error.ts'
import { fieldsOf, messageOf, textOf } from '../../../foundation/base/unknown-value.ts'

const DETAIL_LINES = 30
const DETAIL_MAX_CHARS = 4000
const BUILD_TOOLS_RE = /node-gyp|gyp ERR!|Desktop development with C\+\+|Visual Studio|VCINSTALLDIR|msvs_version/i
const BUSY_RE = /EBUSY|EPERM|resource busy or locked|operation not permitted/i

/**
 * Empty when no known repair fits.
 */
export type McpRepairKind = 'windows-vctools' | 'npm-cache-busy' | ''

export interface McpInstallDiagnostic {
  repairKind: McpRepairKind
  message: string
  detail: string
}

/**
 * Drops blank lines and keeps the last 30, then the first 4000 characters of those. Of 50 lines,
 * 21 to 50 remain, and a cut for length takes from their end.
 */
function compactErrorText(text: string): string {
  const lines = text.split('\n').flatMap((line) => line.trim() || [])
  return lines.slice(-DETAIL_LINES).join('\n').slice(0, DETAIL_MAX_CHARS)
}

export function classifyMcpInstallError(error: unknown, platform = process.platform): McpInstallDiagnostic {
  const { stderr, stdout, code, cause } = fieldsOf(error)
  // An error that `decorateMcpInstallError` has wrapped is judged by its cause, so classifying it
  // twice gives the same kind.
  if (code === 'MCP_ENV_REPAIR_REQUIRED') return classifyMcpInstallError(cause, platform)
  const text = [messageOf(error), stderr, stdout].map(textOf).join('\n')
  const detail = compactErrorText(text)
  // Tested before the busy folder: on Windows, output with both `node-gyp` and `EPERM` counts as
  // missing build tools. Elsewhere it counts as busy. The full text is searched, not the shortened
  // detail.
  if (platform === 'win32' && BUILD_TOOLS_RE.test(text)) {
    const message =
      '缺少 Windows C++ 编译环境，无法编译该 MCP 的原生依赖。请点击“修复环境”安装 Visual Studio Build Tools 后重试。'
    return { repairKind: 'windows-vctools', message, detail }
  }
  if (BUSY_RE.test(text)) {
    const message = 'npm 安装目录被占用或无权限，请关闭相关 Node/MCP 进程后重试。'
    return { repairKind: 'npm-cache-busy', message, detail }
  }
  return { repairKind: '', message: messageOf(error) || 'MCP 包安装失败', detail }
}

export function decorateMcpInstallError(cause: unknown): unknown {
  const { repairKind, message, detail } = classifyMcpInstallError(cause)
  // Without a known repair the error is passed on unchanged, with its own code and fields.
  return repairKind ? codedError('MCP_ENV_REPAIR_REQUIRED', message, { repairKind, diagnostic: detail, cause }) : cause
}
