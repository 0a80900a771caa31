import { randomBytes } from 'node:crypto'
import { once } from '../../../shared/once.ts'
import { KEY_BYTES, seal, unseal } from '../../cipher.ts'
import type { Vault } from '../../index.ts'
import type { Bus, BusObject } from './bus.ts'

const NAME = 'org.freedesktop.secrets'
const SERVICE: BusObject = {
  name: NAME,
  path: '/org/freedesktop/secrets',
  interface: 'org.freedesktop.Secret.Service',
}
const ATTRIBUTES = { application: 'orvanta', purpose: 'storage-key' }
const NOTHING = '/'
/** How long the question for the keyring's password may stand unanswered. */
const PROMPT = 120_000

const at = (path: string, kind: 'Collection' | 'Item' | 'Prompt'): BusObject => ({
  name: NAME,
  path,
  interface: `org.freedesktop.Secret.${kind}`,
})

/** The user's keyring holds one random key; what it protects lies in files. Without a keyring nothing is encrypted. */
export class KeyringVault implements Vault {
  private asked = false
  private readonly key = once(() => this.open())

  constructor(private readonly bus: Bus) {}

  async available(): Promise<boolean> {
    try {
      await this.key()
      return true
    } catch {
      return false // For the caller every reason is the same: nothing can be stored now.
    }
  }

  async encrypt(text: string): Promise<Uint8Array> {
    return seal(await this.key(), text)
  }

  async decrypt(bytes: Uint8Array): Promise<string> {
    return unseal(await this.key(), bytes)
  }

  private async open(): Promise<Uint8Array> {
    const { bus } = this
    const { library } = await bus.connect()
    const [collection] = (await bus.call(SERVICE, 'ReadAlias', 's', ['default'])) as [string]
    if (collection === NOTHING) throw new Error('There is no keyring.')
    await this.unlock(collection)
    const [, session] = (await bus.call(SERVICE, 'OpenSession', 'sv', ['plain', new library.Variant('s', '')])) as [
      unknown,
      string,
    ]
    const stored = await this.find(collection, session)
    if (stored) return stored
    const properties = {
      'org.freedesktop.Secret.Item.Label': new library.Variant('s', 'Orvanta storage key'),
      'org.freedesktop.Secret.Item.Attributes': new library.Variant('a{ss}', ATTRIBUTES),
    }
    const secret = [session, Buffer.alloc(0), randomBytes(KEY_BYTES), 'application/octet-stream']
    await bus.call(at(collection, 'Collection'), 'CreateItem', 'a{sv}(oayays)b', [properties, secret, false])
    // Read back: what counts is what the keyring kept, also when another copy of the application was quicker.
    const created = await this.find(collection, session)
    if (!created) throw new Error('The keyring did not keep the key.')
    return created
  }

  /** The oldest key, so that two copies of the application that each made one agree. */
  private async find(collection: string, session: string): Promise<Uint8Array | null> {
    const { bus } = this
    const [paths] = (await bus.call(at(collection, 'Collection'), 'SearchItems', 'a{ss}', [ATTRIBUTES])) as [string[]]
    const items = await Promise.all(
      paths.map(async path => ({ path, created: Number(await bus.property(at(path, 'Item'), 'Created')) })),
    )
    items.sort((one, other) => one.created - other.created || (one.path < other.path ? -1 : 1))
    const [oldest] = items
    if (!oldest) return null
    const [secret] = (await bus.call(at(oldest.path, 'Item'), 'GetSecret', 'o', [session])) as [unknown[]]
    const key = Uint8Array.from(secret[2] as Iterable<number>)
    if (key.length !== KEY_BYTES) throw new Error('The key in the keyring is damaged.')
    return key
  }

  private async unlock(collection: string): Promise<void> {
    const { bus } = this
    if ((await bus.property(at(collection, 'Collection'), 'Locked')) !== true) return
    // Whoever refused once is not asked again at every write.
    if (this.asked) throw new Error('The keyring is locked.')
    const [unlocked, prompt] = (await bus.call(SERVICE, 'Unlock', 'ao', [[collection]])) as [string[], string]
    if (unlocked.includes(collection)) return
    this.asked = true
    const dismissed = await new Promise<boolean>((resolve, reject) => {
      const timer = setTimeout(() => resolve(true), PROMPT)
      const ask = async () => {
        const match = { path: prompt, interface: 'org.freedesktop.Secret.Prompt', member: 'Completed' }
        const stop = await bus.onSignal(NAME, match, ([answer]) => {
          stop()
          clearTimeout(timer)
          resolve(answer !== false)
        })
        await bus.call(at(prompt, 'Prompt'), 'Prompt', 's', [''])
      }
      ask().catch(failure => {
        clearTimeout(timer)
        reject(failure)
      })
    })
    if (dismissed) throw new Error('The keyring is locked.')
  }
}
