/*
 * Lets the updater check a local feed and download from it, and records how each check ends. The
 * feed fixture signs its entry and counts requests; a test may spoil the entry or the package
 * before the client looks. The client turns the updater's events into a list of outcomes, which is
 * compared together with what is left in the cache folder.
 */
import { execFileSync } from 'node:child_process'
import { generateKeyPairSync } from 'node:crypto'
import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { createServer } from 'node:https'
import { join } from 'node:path'
import { getCACertificates, setDefaultCACertificates } from 'node:tls'
import { expect, onTestFinished, test } from 'vitest'
import { codeOf } from '../../../src/foundation/base/unknown-value.ts'
import { createAutoUpdater } from '../../../src/services/update/auto-updater.ts'
import { signFeedEntry } from '../../../src/services/update/feed.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'
import { listen } from '../../fixtures/network/listen.ts'
import { type Feed, PUBLIC_KEY, SYSTEM, startFeed } from '../../fixtures/servers/update-feed.ts'

function createClient({
  publicKey = PUBLIC_KEY,
  currentVersion = '1.9.0',
  cacheDir = join(tempDir(), 'updates'),
} = {}) {
  const { events, checkForUpdates } = createAutoUpdater({ currentVersion, system: SYSTEM, cacheDir, publicKey })
  const outcomes: string[] = []
  // Success and failure go into the same list in the order they occur, so an event too many shows
  // up as well as a missing one.
  events
    .on('downloaded', () => outcomes.push('downloaded'))
    .on('not-available', () => outcomes.push('none'))
    .on('failed', (error) => outcomes.push(codeOf(error)))
  // The folder need not exist if nothing was ever downloaded.
  const kept = () => (existsSync(cacheDir) ? readdirSync(cacheDir) : [])
  return { checkForUpdates, outcomes, cacheDir, kept }
}

test('a package is fetched once, by two checks and two runs, and removed when its version runs', async () => {
  const feed = await startFeed('1.10.0')
  const { checkForUpdates, outcomes, cacheDir, kept } = createClient()
  // Both checks run at the same time and must share one download, hence a single 'downloaded'.
  await Promise.all([checkForUpdates(feed.url), checkForUpdates(feed.url)])
  expect(outcomes).toEqual(['downloaded'])
  expect(readFileSync(join(cacheDir, feed.entry.file)).equals(feed.bytes)).toBe(true)

  const nextRun = createClient({ cacheDir })
  // The second run finds the package in the cache and reports it as downloaded without asking for
  // it again; the feed still counts one request for a .deb.
  await nextRun.checkForUpdates(feed.url)
  expect(nextRun.outcomes).toEqual(['downloaded'])
  expect(feed.requests.filter((url) => url.endsWith('.deb'))).toHaveLength(1)

  // Once the running version is the offered one, the kept package has served its purpose and is
  // deleted.
  await createClient({ cacheDir, currentVersion: '1.10.0' }).checkForUpdates(feed.url)
  expect(kept()).toEqual([])
})

/**
 * Works on a copy, because reverse changes a buffer in place and would otherwise alter the feed's
 * own bytes.
 */
const sending = (change: (bytes: Buffer) => Buffer) => (feed: Feed) => {
  feed.sendPackage = (response) => response.end(change(Buffer.from(feed.bytes)))
}
/**
 * Changes the entry after it was signed, so the signature no longer fits the fields it covers.
 */
const describing = (change: object) => (feed: Feed) => Object.assign(feed.entry, change)
const stranger = generateKeyPairSync('ed25519').privateKey

// The cut and the doubled package differ in size, whereas the reversed one has the right length
// and is found out by its digest alone. Whatever goes wrong, no file may stay in the cache, not
// even the beginning left by a broken connection.
test.for<[string, string, (feed: Feed) => unknown]>([
  ['a cut download', 'UPDATE_FILE_MISMATCH', sending((bytes) => bytes.subarray(1))],
  ['a longer one', 'UPDATE_FILE_MISMATCH', sending((bytes) => Buffer.concat([bytes, bytes]))],
  ['a changed one', 'UPDATE_FILE_MISMATCH', sending((bytes) => bytes.reverse())],
  [
    'a connection that breaks',
    'UPDATE_FEED_UNREACHABLE',
    (feed) => {
      feed.sendPackage = (response) => response.write('the beginning', () => response.destroy())
    },
  ],
  ['a version raised after signing', 'UPDATE_FEED_UNTRUSTED', describing({ version: '100.0.0' })],
  ['a digest replaced after signing', 'UPDATE_FEED_UNTRUSTED', describing({ sha512: '0'.repeat(128) })],
  ['no signature', 'UPDATE_FEED_UNTRUSTED', describing({ signature: undefined })],
  ["a stranger's", 'UPDATE_FEED_UNTRUSTED', (feed) => describing(signFeedEntry(feed.entry, stranger))(feed)],
  ['a name that leaves the folder', 'UPDATE_FEED_INVALID', describing({ file: '../mcp.json' })],
  ["another system's package", 'UPDATE_FEED_INVALID', describing({ system: 'aix-ppc64' })],
])('%s is refused', async ([, code, spoil]) => {
  const feed = await startFeed()
  spoil(feed)
  const { checkForUpdates, outcomes, kept } = createClient()
  await checkForUpdates(feed.url)
  expect({ outcomes, kept: kept() }).toEqual({ outcomes: [code], kept: [] })
})

// A beta comes before the release of the same number, so 1.9.0-beta.1 is older than 1.9.0. The
// single request is the one for the feed entry; no package was asked for.
test.for(['1.8.9', '1.9.0', '1.9.0-beta.1'])('version %s is not downloaded over 1.9.0', async (version) => {
  const feed = await startFeed(version)
  const { checkForUpdates, outcomes } = createClient()
  await checkForUpdates(feed.url)
  expect(outcomes).toEqual(['none'])
  expect(feed.requests).toHaveLength(1)
})

test('without a key only HTTPS is believed, all the way; with one, HTTPS is not enough', async () => {
  // Key and certificate both go to standard output, so the one text serves as key, as certificate
  // and as the authority that vouches for it.
  const request = 'req -x509 -newkey ed25519 -nodes -keyout - -subj /CN=feed -addext subjectAltName=IP:127.0.0.1'
  const pem = execFileSync('openssl', request.split(' '), { encoding: 'utf8', stdio: 'pipe' })
  const trusted = getCACertificates()
  // Applies to the whole process, which is why the former list is put back when the test ends.
  setDefaultCACertificates([pem])
  const feed = await startFeed()
  // Without a signature only the connection can vouch for the entry.
  feed.entry.signature = undefined
  const server = createServer({ key: pem, cert: pem }, (request, response) => {
    const [, detour, name] = request.url!.split('/')
    if (detour === 'feed') return feed.answer(request, response)
    // '/plain/' leads from HTTPS to the unencrypted feed, '/moved/' to another HTTPS path.
    response.writeHead(302, { location: (detour === 'plain' ? feed.url : '/feed/') + name }).end()
  })
  onTestFinished(() => {
    server.close().closeAllConnections()
    setDefaultCACertificates(trusted)
  })
  const secure = `https://127.0.0.1:${await listen(server)}`

  const { checkForUpdates, outcomes } = createClient({ publicKey: '' })
  for (const url of [feed.url, `${secure}/plain/`]) await checkForUpdates(url)
  // The plain feed was not contacted at all, neither directly nor through the redirect: the
  // refusal comes before the request.
  expect(feed.requests).toEqual([])
  await checkForUpdates(`${secure}/moved/`)
  expect(outcomes).toEqual(['UPDATE_FEED_UNTRUSTED', 'UPDATE_FEED_UNTRUSTED', 'downloaded'])

  const withKey = createClient()
  await withKey.checkForUpdates(`${secure}/feed/`)
  expect(withKey.outcomes).toEqual(['UPDATE_FEED_UNTRUSTED'])
})
