// Questions to a page: the agent's own scripts and assertions, its accessibility tree and its local storage.

import { setTimeout as sleep } from 'node:timers/promises'
import { delayOf } from '../call-args.ts'
import type { A11yArgs, EvaluateArgs, ExpectArgs } from '../engine.ts'
import type { Assertion } from '../in-page/assertions.ts'
import { buildExpectScript } from '../in-page/assertions.ts'
import type { EvaluationReport } from '../in-page/evaluation.ts'
import { normalizeEvaluateResult } from '../in-page/evaluation.ts'
import { MAIN_FRAME } from '../in-page/frame-spec.ts'
import { buildImportLocalStorageScript, buildReadLocalStorageScript } from '../in-page/interactions.ts'
import { buildA11yDomScanScript, buildElementCountScript } from '../in-page/observation.ts'
import type { PageScript } from '../in-page/scripts.ts'
import { A11Y_NOTE, takeA11ySnapshot } from '../shared/a11y-snapshot.ts'
import { isPlaceholderPageUrl } from '../url-policy.ts'
import { frameFieldOf, resolveFrameTarget, runIn } from './frames.ts'
import { type PageCall, withProtocol } from './session.ts'

/**
 * An unknown frame is refused before the script runs. The address is read after it, so a
 * navigation that has already happened shows in `url`. The normalized report is spread last, so
 * its fields win over the ones before.
 */
export async function evaluateScript({ page }: PageCall, args: EvaluateArgs, script: PageScript<EvaluationReport>) {
  const entry = await resolveFrameTarget(page, args.frame)
  const report = await runIn(entry.frame, script)
  return { url: page.url(), ...frameFieldOf(entry), ...normalizeEvaluateResult(report) }
}

export async function expect({ page }: PageCall, assertions: Assertion[], args: ExpectArgs) {
  const { frame } = await resolveFrameTarget(page, args.frame)
  // The script already runs inside the chosen frame, so it is told to stay in its own document.
  // Passing `args.frame` again would look for that frame from within itself.
  return runIn(frame, buildExpectScript(assertions, MAIN_FRAME))
}

export async function a11ySnapshot({ page }: PageCall, args: A11yArgs) {
  // A delay of 0 skips the wait altogether.
  if (delayOf(args)) await sleep(delayOf(args))
  // Hands over three ways to question the page, and `takeA11ySnapshot` decides which to use.
  // Counting and scanning are page scripts in the top document; the tree comes over the browser's
  // debugging protocol.
  const tree = await takeA11ySnapshot(args, {
    countElements: () => runIn(page.mainFrame(), buildElementCountScript()),
    fetchTree: () =>
      withProtocol(page, async (cdp) => {
        // The tree is requested only once the enabling command has been answered, on the same
        // protocol session.
        await cdp.send('Accessibility.enable')
        return cdp.send('Accessibility.getFullAXTree')
      }),
    scan: (maxNodes) => runIn(page.mainFrame(), buildA11yDomScanScript(maxNodes)),
  })
  return { ...tree, url: page.url(), note: A11Y_NOTE }
}

export const importLocalStorage = ({ page }: PageCall, entries: Record<string, unknown>) =>
  runIn(page.mainFrame(), buildImportLocalStorageScript(entries))

export async function readLocalStorage({ page }: PageCall) {
  // A placeholder page holds no site's storage, so the call answers with an error rather than an
  // empty result that could pass for a site that has stored nothing.
  if (isPlaceholderPageUrl(page.url())) return { ok: false, error: '当前没有已打开的页面，无法读取 localStorage' }
  return runIn(page.mainFrame(), buildReadLocalStorageScript())
}
