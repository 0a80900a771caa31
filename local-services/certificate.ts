import { createHash, X509Certificate } from 'node:crypto'
import { mkdir, readFile, rename, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { generate } from 'selfsigned'

export interface Certificate {
  key: string
  cert: string
  /** Signed `cert`; its own key is thrown away as soon as it has. */
  authority: string
}

const DAY = 24 * 60 * 60 * 1000

const isText = (value: unknown): value is string => typeof value === 'string'

const serves = (value: Partial<Certificate>, names: string[]): value is Certificate => {
  if (!isText(value.key) || !isText(value.cert) || !isText(value.authority)) return false
  const cert = new X509Certificate(value.cert)
  return (
    Date.parse(cert.validTo) > Date.now() + 7 * DAY &&
    cert.subjectAltName === names.map(name => `DNS:${name}`).join(', ')
  )
}

const make = async (names: string[]): Promise<Certificate> => {
  const authority = await generate([{ name: 'commonName', value: 'Orvanta local services' }], {
    keyType: 'ec',
    algorithm: 'sha256',
    notAfterDate: new Date(Date.now() + 365 * DAY),
    extensions: [
      { name: 'basicConstraints', cA: true, critical: true },
      { name: 'keyUsage', keyCertSign: true, critical: true },
    ],
  })
  const server = await generate([{ name: 'commonName', value: names[0] ?? '' }], {
    keyType: 'ec',
    algorithm: 'sha256',
    notAfterDate: new Date(Date.now() + 365 * DAY),
    ca: { key: authority.private, cert: authority.cert },
    extensions: [
      { name: 'basicConstraints', cA: false },
      { name: 'keyUsage', digitalSignature: true, critical: true },
      { name: 'extKeyUsage', serverAuth: true },
      { name: 'subjectAltName', altNames: names.map(value => ({ type: 2, value })) },
    ],
  })
  return { key: server.private, cert: server.cert, authority: authority.cert }
}

/** The certificate of this machine for these names, kept in the folder and made anew when it no longer serves. */
export const loadCertificate = async (folder: string, names: string[]): Promise<Certificate> => {
  const file = join(folder, 'certificate.json')
  try {
    const kept: Partial<Certificate> = JSON.parse(await readFile(file, 'utf8'))
    if (serves(kept, names)) return kept
  } catch {
    // Missing or damaged: a new one takes its place.
  }
  const certificate = await make(names)
  await mkdir(folder, { recursive: true })
  const beside = `${file}.${process.pid}`
  await writeFile(beside, JSON.stringify(certificate), { mode: 0o600 })
  await rename(beside, file)
  return certificate
}

/** What a browser calls the certificate's key in its list of trusted ones. */
export const keyFingerprint = (cert: string): string =>
  createHash('sha256')
    .update(new X509Certificate(cert).publicKey.export({ type: 'spki', format: 'der' }))
    .digest('base64')
