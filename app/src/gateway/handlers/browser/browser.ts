// The agent's browser. Most methods only pass the gate; the others add what depends on the call's workspace.
import { codedError } from '../../../foundation/base/coded-error.ts'
import { textOf, trimmed } from '../../../foundation/base/unknown-value.ts'
import { LOCAL_PATH_PREFIX, normalizeFilePathInput } from '../../../foundation/workspace/host-local.ts'
import { assertAllowedPath, isAllowedPath } from '../../../foundation/workspace/path-policy.ts'
import type { BrowserService } from '../../../services/browser/browser-service.ts'
import { joinNotes } from '../../../services/browser/call-args.ts'
import type { DownloadsArgs } from '../../../services/browser/engine.ts'
import { ensureExtension } from '../../../services/browser/output-paths.ts'
import { pathOfFileUrl, resolveBrowserNavigateUrl } from '../../../services/browser/service/navigate-url.ts'
import { defaultBaselineName, withEngineTag } from '../../../services/browser/service/visual-diff.ts'
import type { DownloadRow } from '../../../services/browser/shared/download-list.ts'
import type { RpcHandlerDeps, RpcHandlers } from '../../handler-deps.ts'
import { assertNoCredentialFile, createCredentialTest, realPathOf } from '../../sandbox/credential-files.ts'
import { createBrowserArtifacts } from './artifacts.ts'
import { createRemotePreview } from './remote-preview.ts'

/**
 * Answers the agent's browser calls. Each handler gets the service from `assertBrowserEnabled`,
 * and a method with nothing to add hands its parameters straight on through `passes`. Addresses to
 * open go through `resolveUrl`, which holds local files to the roots of the call, and then through
 * the remote preview, which may put another address in their place. Pictures, PDFs and network
 * logs that have to be kept go to the artifact functions, which choose between this machine and
 * the SSH host.
 */
type BrowserParams<Name extends keyof BrowserService> = Parameters<BrowserService[Name]>[0]
type WithFile<Params> = Params & { filePath?: unknown }

const png = (content: string, prefix: string) => ({ content, encoding: 'base64', ext: 'png', prefix }) as const

export function createBrowserHandlers(deps: RpcHandlerDeps) {
  const { ctx, assertBrowserEnabled, readRootsForCall } = deps
  const { writeArtifact, resolveArtifactPath, readArtifactIfExists } = createBrowserArtifacts(deps)
  const { rewriteForRemotePreview, augmentPreviewFailure } = createRemotePreview(deps)

  /** A method that is one operation of the service. */
  function passes<Params, Result>(operationOf: (browser: BrowserService) => (params: Params) => Result) {
    // The gate is asked at each call, not when the handlers are built. The operation is taken off
    // the service and called on its own, so one that relies on `this` would break here.
    return async (params: Params): Promise<Awaited<Result>> => await operationOf(assertBrowserEnabled())(params)
  }

  /** A local page can frame or link any other file: it gets what the call itself could read, and no more. */
  function createFileRule() {
    // Roots and credential test are taken once for each rule. A later change of the roots reaches
    // the session only when another file address is resolved and a new rule is set.
    const roots = readRootsForCall()
    const isCredential = createCredentialTest(ctx.userDataPath)
    return (fileUrl: string) => {
      try {
        const path = pathOfFileUrl(fileUrl)
        // Both conditions count: a credential file inside a permitted root is still refused. The
        // root test gets the path as given, the credential test what `realPathOf` makes of it.
        return isAllowedPath(path, roots) && !isCredential(realPathOf(path))
      } catch {
        return false // a file of another machine
      }
    }
  }

  async function resolveUrl(browser: BrowserService, { url, sessionId }: { url?: unknown; sessionId?: unknown }) {
    const place = { allowedRoots: readRootsForCall(), defaultCwd: deps.cwdForCall() }
    const resolved = await resolveBrowserNavigateUrl(url, place)
    // Only file addresses need the steps below. Any other address returns here and leaves a rule
    // that an earlier file page has set in place.
    if (!resolved.startsWith('file:')) return resolved
    assertNoCredentialFile(pathOfFileUrl(resolved), ctx.userDataPath)
    // The order matters: a refused file throws above and changes no rule, and the callers open the
    // page only after this function has returned, with the rule already set.
    browser.setFileRule(sessionId, createFileRule())
    return resolved
  }

  function uploadablePath(filePath: unknown): string {
    const { remote, path, base } = deps.resolveFsTarget(filePath)
    if (remote)
      throw codedError('BROWSER_UPLOAD_LOCAL_ONLY', `浏览器在本机，不能直接上传远端主机上的文件：${textOf(filePath)}`, {
        retryable: false,
        suggestedFix:
          '本机文件用 local: 绝对路径（例 local:C:\\Users\\me\\a.pdf）—— 相对路径在 SSH 会话里有歧义，无法判断你要的是本机的还是远端的。要上传远端文件：先用 host_exec（local=true 时在本机）把它取到本机。',
      })
    const absPath = assertAllowedPath(normalizeFilePathInput(path, base), readRootsForCall())
    // Lying inside a read root is not enough, because an upload hands the content to a web page.
    assertNoCredentialFile(absPath, ctx.userDataPath)
    return absPath
  }

  return {
    async 'browser.navigate'(params: BrowserParams<'reload'> & { url?: unknown }) {
      const browser = assertBrowserEnabled()
      const requestedUrl = await resolveUrl(browser, params)
      // Runs on the resolved address. `requestedUrl` is kept beside the result because the browser
      // may open a forwarded address, while `displayUrl` has to show the one that was asked for.
      const preview = await rewriteForRemotePreview(requestedUrl)
      const { url, forward, note, error } = preview
      const result = await browser.navigate(url, params).catch(async (failure) => {
        // The helper returns the error instead of throwing it, so the throw here is what keeps a
        // failed navigation a failure for the caller.
        throw await augmentPreviewFailure(failure, preview)
      })
      // Spreading undefined adds no key: without a forward and without a preview error the caller
      // gets the fields of the service's answer and nothing else.
      return {
        ...result,
        ...(error && { previewForwardError: error }),
        ...(forward && { displayUrl: requestedUrl, previewForward: forward, note: joinNotes(result.note, note) }),
      }
    },

    /** A new tab is a navigation, under the same rules. */
    async 'browser.tabs'(params: BrowserParams<'tabs'>) {
      const browser = assertBrowserEnabled()
      // Without an address there is nothing to resolve, check or forward, so the parameters go on
      // unchanged.
      if (!trimmed(params.url)) return browser.tabs(params)
      const { url, error } = await rewriteForRemotePreview(await resolveUrl(browser, params))
      return { ...(await browser.tabs({ ...params, url })), ...(error && { previewForwardError: error }) }
    },

    /** They lie on this machine. Without the mark a session on an SSH host would read the host's file of that name. */
    async 'browser.downloads'(params: DownloadsArgs) {
      const { download, downloads, ...answer } = await assertBrowserEnabled().downloads(params)
      const mark = deps.getRemoteFs() ? LOCAL_PATH_PREFIX : ''
      // A row without a path keeps its empty value. A prefix standing alone would look like a
      // path.
      const marked = (row: DownloadRow) => ({ ...row, path: row.path && mark + row.path })
      return { ...answer, ...(download && { download: marked(download) }), downloads: downloads.map(marked) }
    },

    async 'browser.upload_file'(params: BrowserParams<'uploadFile'>) {
      const browser = assertBrowserEnabled()
      // A missing path goes on as an empty string, which leaves the answer to the service. The
      // path check sees only paths that were given.
      return browser.uploadFile({ ...params, filePath: params.filePath ? uploadablePath(params.filePath) : '' })
    },

    /** The picture stays in the answer: the model looks at it. */
    async 'browser.screenshot'({ filePath, ...params }: WithFile<BrowserParams<'screenshot'>>) {
      const shot = await assertBrowserEnabled().screenshot(params)
      // Without a picture or a file name nothing is written. With a name, `path` and `bytes` join
      // the picture in the answer.
      if (!shot.base64 || !filePath) return shot
      return { ...shot, ...(await writeArtifact(filePath, png(shot.base64, 'zolvar-screenshot'))) }
    },

    async 'browser.pdf'({ filePath, ...params }: WithFile<BrowserParams<'pdf'>>) {
      // The content is taken out of the answer and goes only to the file. That is why a PDF is
      // written even when the caller names no path: `writeArtifact` then picks the name.
      const { base64: content, ...result } = await assertBrowserEnabled().pdf(params)
      if (!content) return result
      const written = await writeArtifact(filePath, { content, encoding: 'base64', ext: 'pdf', prefix: 'zolvar-page' })
      const note = 'PDF 已保存到 path；需要内容时用 fs_read_file（base64）或 PDF 技能解析该文件。'
      return { ...result, ...written, note }
    },

    async 'browser.har_export'({ filePath, ...params }: WithFile<BrowserParams<'exportHar'>>) {
      // As with the PDF, the text leaves the answer and the file is written with or without a
      // name. `exportHar` returns its result directly, so there is nothing to await.
      const { text: content, ...result } = assertBrowserEnabled().exportHar(params)
      const written = await writeArtifact(filePath, { content, encoding: 'utf8', ext: 'har', prefix: 'zolvar-network' })
      const note = 'HAR 仅含方法与状态摘要（无请求/响应头与 body）；可用浏览器 DevTools 打开。'
      return { ...result, ...written, note }
    },

    async 'browser.visual_diff'(params: WithFile<BrowserParams<'visualDiff'>> & { baselinePath?: unknown }) {
      const browser = assertBrowserEnabled()
      const name = ensureExtension(trimmed(params.baselinePath) || defaultBaselineName(params), 'png')
      // The engine becomes part of the name, so that a picture from one engine is not compared
      // with the baseline of another.
      const reference = withEngineTag(name, browser.resolveEngine(params))
      // Resolved even for a reset, so that a baseline out of reach fails before the browser does
      // any work.
      const place = resolveArtifactPath(reference)
      // A reset hands over null just as a missing or empty baseline does, and the old file is not
      // read for the comparison. Only the boolean true counts, not the string "true".
      const baseline = params.reset === true ? null : await readArtifactIfExists(place)
      const { baselinePng, diffPng, ...result } = await browser.visualDiff(params, baseline)
      // Takes `reference` and not `place.path`: `writeArtifact` resolves the name anew and asks
      // for write access, whereas `place` was checked for reading at most.
      if (baselinePng) await writeArtifact(reference, png(baselinePng, 'zolvar-visual-baseline'))
      // The caller's `filePath` names the diff picture, not the baseline; without one the picture
      // gets a default name. If the service returns no diff, no file is written and `diffPath` is
      // left out.
      const diff = diffPng && (await writeArtifact(params.filePath, png(diffPng, 'zolvar-visual-diff')))
      return { ...result, baselinePath: place.path, ...(diff && { diffPath: diff.path }) }
    },

    'browser.reload': passes((browser) => browser.reload),
    'browser.back': passes((browser) => browser.goBack),
    'browser.forward': passes((browser) => browser.goForward),
    'browser.snapshot': passes((browser) => browser.snapshot),
    'browser.a11y_snapshot': passes((browser) => browser.a11ySnapshot),
    'browser.observe': passes((browser) => browser.observe),
    'browser.frames': passes((browser) => browser.frames),
    'browser.wait_for': passes((browser) => browser.waitFor),
    'browser.evaluate': passes((browser) => browser.evaluate),
    'browser.expect': passes((browser) => browser.expect),
    'browser.click': passes((browser) => browser.click),
    'browser.type': passes((browser) => browser.type),
    'browser.fill': passes((browser) => browser.fill),
    'browser.select_option': passes((browser) => browser.selectOption),
    'browser.hover': passes((browser) => browser.hover),
    'browser.drag': passes((browser) => browser.drag),
    'browser.scroll': passes((browser) => browser.scroll),
    'browser.press_key': passes((browser) => browser.pressKey),
    'browser.dialog': passes((browser) => browser.dialog),
    'browser.route': passes((browser) => browser.route),
    'browser.emulate': passes((browser) => browser.emulate),
    'browser.viewport': passes((browser) => browser.setViewport),
    'browser.import_storage': passes((browser) => browser.importStorage),
    'browser.export_storage': passes((browser) => browser.exportStorage),
    'browser.cookies': passes((browser) => browser.cookies),
    'browser.network': passes((browser) => browser.network),
    'browser.console': passes((browser) => browser.consoleMessages),
    'browser.timeline': passes((browser) => browser.timeline),
    'browser.reset_logs': passes((browser) => browser.resetLogs),
    'browser.configure': passes((browser) => browser.configure),
    'browser.status': async () => assertBrowserEnabled().status(),
    'browser.close': passes((browser) => browser.closeSession),
  } satisfies RpcHandlers
}
