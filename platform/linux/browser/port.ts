import { fromBlock, type Packed, pack, toBlock, unpack } from '../../wire.ts'
import { announced, type FromPage, LARGEST_TEXT, type ToPage } from '../page-protocol.ts'
import type { MessageFiles } from './message-files.ts'
import type { Session } from './protocol.ts'

const PIECE = 1024 * 1024

/** The conversation with one document. It ends when the document is replaced; what is sent then is lost. */
export class DocumentPort {
  private reading: Promise<void> | null = null

  constructor(
    private readonly session: Session,
    private readonly port: string,
    /** The page's file field. */
    private readonly field: string,
    private readonly files: MessageFiles,
    private readonly owner: { deliver(message: FromPage): void; lost(failure: unknown): void },
  ) {}

  /** Delivers in the order sent: small messages wait for a large one that is still being read. */
  receive(text: string): void {
    const [, id, size] = announced.exec(text) ?? []
    if (id === undefined && !this.reading) {
      // A page can bend what it sends, and whatever fails for it must not end the application.
      try {
        this.owner.deliver(unpack(text) as FromPage)
      } catch (failure) {
        this.owner.lost(failure)
      }
      return
    }
    const content = id === undefined ? text : this.readBlob(Number(id), Number(size))
    const before = this.reading
    const done = (async () => {
      await before
      const arrived = await content
      this.owner.deliver((typeof arrived === 'string' ? unpack(arrived) : fromBlock(arrived)) as FromPage)
    })().catch(this.owner.lost)
    this.reading = done
    done.then(() => {
      if (this.reading === done) this.reading = null
    })
  }

  /** Fails, before anything is sent, for values that cannot be copied. */
  send(message: ToPage): void {
    const packed = pack(message)
    if (packed.blocks.length > 0 || packed.text.length > LARGEST_TEXT) {
      this.sendFile(packed).catch((failure: unknown) => {
        this.owner.lost(failure)
        // Whoever asked must not wait for ever.
        if (message[0] === 'answer') this.send(['failure', message[1], 'The answer could not be handed over.'])
      })
      return
    }
    this.session.tell('Runtime.callFunctionOn', {
      objectId: this.port,
      functionDeclaration: 'function(text) { this.receive(text) }',
      arguments: [{ value: packed.text }],
    })
  }

  /** Where the files lie that the page offers under this number. */
  async paths(id: number): Promise<string[]> {
    const list = await this.take(id)
    const { result } = await this.session.send('Runtime.getProperties', { objectId: list, ownProperties: true })
    const files = result.filter(property => /^\d+$/.test(property.name)).map(property => property.value?.objectId)
    return Promise.all(
      files.map(async objectId => {
        if (objectId === undefined) return ''
        // Not every file has a path, and what is no file has none either.
        return this.session.send('DOM.getFileInfo', { objectId }).then(
          ({ path }) => path,
          () => '',
        )
      }),
    )
  }

  private sendFile(packed: Packed): Promise<void> {
    return this.files.lend(toBlock(packed), async path => {
      // Not waited for: the two calls arrive in order, and before whatever is sent next.
      const given = this.session.send('DOM.setFileInputFiles', { objectId: this.field, files: [path] })
      const read = this.session.send('Runtime.callFunctionOn', {
        objectId: this.port,
        functionDeclaration: 'function() { return this.receive(null) }',
        awaitPromise: true,
      })
      const [, { exceptionDetails }] = await Promise.all([given, read])
      if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text)
    })
  }

  private async take(id: number): Promise<string> {
    const { result } = await this.session.send('Runtime.callFunctionOn', {
      objectId: this.port,
      functionDeclaration: 'function(id) { return this.take(id) }',
      arguments: [{ value: id }],
    })
    if (result.objectId === undefined) throw new Error('The page has nothing under this number')
    return result.objectId
  }

  private async readBlob(id: number, size: number): Promise<Uint8Array> {
    const objectId = await this.take(id)
    const { uuid } = await this.session.send('IO.resolveBlob', { objectId })
    const handle = `blob:${uuid}`
    // Empty, not merely reserved: the size is the page's word, and what it leaves out must not be our memory.
    const bytes = Buffer.alloc(size)
    // All pieces are asked for at once; they come one by one, and other messages between them.
    const starts = Array.from({ length: Math.ceil(size / PIECE) }, (_, at) => at * PIECE)
    await Promise.all(
      starts.map(async offset => {
        const { data, base64Encoded } = await this.session.send('IO.read', { handle, offset, size: PIECE })
        bytes.write(data, offset, base64Encoded ? 'base64' : 'utf8')
      }),
    )
    this.session.tell('IO.close', { handle })
    this.session.tell('Runtime.releaseObject', { objectId })
    return bytes
  }
}
