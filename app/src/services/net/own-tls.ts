// TLS without authorities, on ports that take plain connections too: the certificates that this machine makes for itself,
// and how a connection shows which of the two it is.
import { createPrivateKey, createPublicKey, generateKeyPairSync } from 'node:crypto'
import { isIP, type Socket } from 'node:net'

const ALGORITHM = { name: 'ECDSA', namedCurve: 'P-256', hash: 'SHA-256' }
/** The first byte of a TLS connection, and of no other that is served here. */
const TLS_HANDSHAKE = 0x16

export function newPrivateKey(): string {
  const { privateKey } = generateKeyPairSync('ec', ALGORITHM)
  return String(privateKey.export({ type: 'pkcs8', format: 'pem' }))
}

/** `hosts` are the names and addresses that it vouches for. */
export async function certificateFor(
  pem: string,
  { hosts, ...fields }: { name: string; notBefore: Date; notAfter: Date; hosts?: string[] },
): Promise<string> {
  await import('reflect-metadata') // without it the next one fails
  const x509 = await import('@peculiar/x509')
  const names = hosts?.map((value) => ({ type: isIP(value) ? ('ip' as const) : ('dns' as const), value }))
  const privateKey = createPrivateKey(pem)
  const certificate = await x509.X509CertificateGenerator.createSelfSigned({
    ...fields,
    signingAlgorithm: ALGORITHM,
    keys: {
      privateKey: privateKey.toCryptoKey(ALGORITHM, false, ['sign']),
      publicKey: createPublicKey(privateKey).toCryptoKey(ALGORITHM, true, ['verify']),
    },
    extensions: names && [
      new x509.SubjectAlternativeNameExtension(names),
      new x509.ExtendedKeyUsageExtension([x509.ExtendedKeyUsage.serverAuth]),
    ],
  })
  return certificate.toString('pem')
}

/** Calls back once the other end has said something. Until then the connection may be reset, or end. */
export function awaitFirstByte(socket: Socket, begin: (isTls: boolean) => void) {
  socket.on('error', () => socket.destroy())
  socket.once('readable', () => {
    const first: Buffer | null = socket.read(1)
    if (!first) return void socket.destroy()
    socket.unshift(first)
    begin(first[0] === TLS_HANDSHAKE)
  })
}
