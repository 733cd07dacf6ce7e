// `fetch` through the user's proxy. Apart from the rule that names it: the core and SSH hosts do without this package.
import type { Dispatcher } from 'undici'
import { proxyFor } from './proxy.ts'

const proxies: Record<string, Dispatcher> = {}

/** Undefined: the address is asked directly. */
export async function proxyDispatcherFor(url: URL): Promise<Dispatcher | undefined> {
  const uri = await proxyFor(url)
  if (!uri) return undefined
  const { ProxyAgent } = await import('undici')
  return (proxies[uri] ??= new ProxyAgent({ uri, proxyTunnel: false })) // many proxies open tunnels only for https
}

export async function fetchByProxy(url: string | URL, init?: RequestInit): Promise<Response> {
  const dispatcher = await proxyDispatcherFor(new URL(url))
  return fetch(url, dispatcher ? { ...init, dispatcher } : init)
}
