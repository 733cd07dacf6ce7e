// Where the public registry is. The page names it too.

export const DEFAULT_REGISTRY_URL = 'https://registry.modelcontextprotocol.io/v0.1/servers'
export const REGISTRY_HOST = new URL(DEFAULT_REGISTRY_URL).hostname

/** Such a source is read page by page and searched by itself; any other is one file. */
export const isOfficialRegistryUrl = (url: string) => URL.parse(url.trim())?.hostname === REGISTRY_HOST
