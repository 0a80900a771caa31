// The voices of the speech models, for what the assistant says itself.

import { type ChildProcess, fork } from 'node:child_process'

/** Samples a second of what the assistant sends. */
const SPEECH_RATE = 24_000

/** The files of a voice. */
export interface VoiceFiles {
  model: string
  tokens: string
  dataDir: string
}

interface Spoken {
  id: number
  samples?: Float32Array
  sampleRate?: number
  failure?: string
}

/** Each voice has a rate of its own. */
const atSpeechRate = (samples: Float32Array, rate: number): Uint8Array => {
  const step = rate / SPEECH_RATE
  const pcm = Int16Array.from({ length: Math.floor((samples.length - 1) / step) }, (_, at) => {
    const place = at * step
    const [left = 0, right = 0] = samples.subarray(Math.floor(place))
    return Math.max(-1, Math.min(1, left + (right - left) * (place % 1))) * 32_767
  })
  return new Uint8Array(pcm.buffer)
}

export class Speaker {
  private child: ChildProcess | null = null
  private readonly waiting = new Map<number, { done(speech: Uint8Array): void; failed(failure: Error): void }>()
  private last = 0

  constructor(private readonly script: string) {}

  /** 16 bits a sample, the low byte first. */
  say(files: VoiceFiles, text: string): Promise<Uint8Array> {
    this.child ??= this.start()
    const id = ++this.last
    this.child.send({ id, text, ...files })
    return new Promise((done, failed) => this.waiting.set(id, { done, failed }))
  }

  end(): void {
    this.child?.kill()
  }

  private start(): ChildProcess {
    const child = fork(this.script, {
      serialization: 'advanced',
      execArgv: [],
      stdio: ['ignore', 'ignore', 'pipe', 'ipc'],
    })
    let said = ''
    child.stderr?.on('data', text => {
      said = `${said}${text}`.slice(-1000)
    })
    child.on('message', ({ id, samples, sampleRate, failure }: Spoken) => {
      const asked = this.waiting.get(id)
      this.waiting.delete(id)
      if (samples && sampleRate) asked?.done(atSpeechRate(samples, sampleRate))
      else asked?.failed(new Error(failure))
    })
    child.once('exit', () => {
      this.child = null
      for (const { failed } of this.waiting.values()) failed(new Error(`The voice has ended. ${said}`))
      this.waiting.clear()
    })
    return child
  }
}
