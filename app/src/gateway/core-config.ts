// Keeps the core's configuration current.
import { messageOf } from '../foundation/base/unknown-value.ts'
import type { CoreBridge } from '../foundation/core-client/core-bridge.ts'
import type { CoreConfig } from '../foundation/core-client/core-protocol.ts'
import { buildLlmHeadersFromConfig } from '../foundation/llm/llm-request.ts'
import { terminalProxy } from '../foundation/net/proxy.ts'
import { buildEmbeddingCoreConfig } from '../foundation/settings/embedding-core-config.ts'
import { loadModelSettings } from '../foundation/settings/model-settings.ts'

/**
 * Builds the core's configuration from the stored model settings, the read roots and the terminal
 * proxy, and sends it to whichever core is running. Callers share one run through `configuring`;
 * `hasChanged` tells that run that a request came in since it last built the text, so it builds
 * again before it ends. Once no request is left open, `onConfigured` is called.
 */
export interface CoreConfigDeps {
  userDataPath: string
  log: (line: string) => void
  getCore: () => CoreBridge | null
  getReadRoots: () => string[]
  onConfigured: () => void
}

/** One configuration is under way at a time. Whoever asks meanwhile waits for the state that is current then. */
export function createCoreConfigSync({ userDataPath, log, getCore, getReadRoots, onConfigured }: CoreConfigDeps) {
  let configuring: Promise<void> | null = null
  let hasChanged = false

  return function syncCoreConfig(): Promise<void> {
    if (!getCore()) return Promise.resolve()
    // Set before the run is looked up: a run that is waiting for the core sees it in its loop
    // condition and goes round again.
    hasChanged = true
    configuring ??= configure().finally(() => {
      configuring = null
      // A request can arrive after the loop's last test, or the core can vanish with one still
      // open. The new call then starts over or, without a core, ends without `onConfigured`.
      if (hasChanged) void syncCoreConfig()
      else onConfigured()
    })
    return configuring
  }

  async function configure() {
    let sentTo: CoreBridge | null = null
    let sent = ''
    for (let core = getCore(); hasChanged && core; core = getCore()) {
      hasChanged = false
      try {
        const config = buildConfig()
        const text = JSON.stringify(config)
        // Three requests during one send lead to one more build, and an equal text is not sent to
        // the same core again. A new core gets it even when it is equal.
        if (sentTo === core && sent === text) return
        sentTo = core
        sent = text
        await core.configure(config)
      } catch (error) {
        log(`zolvar-core configure: ${messageOf(error)}`)
      }
    }
  }

  function buildConfig(): CoreConfig {
    const settings = loadModelSettings(userDataPath)
    return {
      data_dir: userDataPath,
      workspace_roots: getReadRoots(),
      terminal_proxy: terminalProxy(),
      embedding: buildEmbeddingCoreConfig(settings, { userData: userDataPath }),
      llm: {
        baseUrl: settings.baseUrl ?? '',
        apiKey: settings.apiKey ?? '',
        textModel: settings.textModel ?? '',
        headers: buildLlmHeadersFromConfig(settings),
        authMode: String(settings.authMode ?? '').trim(),
      },
    }
  }
}
