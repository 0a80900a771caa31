// Runs on the thread that renders sound: gathers what the microphone hears into chunks of one length.

/** The shortest, the longest, and the one for want of another; in milliseconds. */
const CHUNK_MS = { least: 20, most: 100 }
/** What the browser renders at once. */
const QUANTUM = 128

class PcmCaptureProcessor extends AudioWorkletProcessor {
  constructor({ processorOptions } = {}) {
    super()
    const asked = processorOptions?.chunkMs
    const length = Number.isFinite(asked) ? Math.min(CHUNK_MS.most, Math.max(CHUNK_MS.least, asked)) : CHUNK_MS.most
    this.size = Math.max(QUANTUM, Math.round((sampleRate * length) / 1000))
    this.chunk = new Float32Array(this.size)
    this.filled = 0
    this.ended = false
    this.port.onmessage = () => {
      this.ended = true
    }
  }

  process([input]) {
    let rest = input?.[0]
    while (rest?.length > 0) {
      const part = rest.subarray(0, this.size - this.filled)
      this.chunk.set(part, this.filled)
      this.filled += part.length
      rest = rest.subarray(part.length)
      if (this.filled === this.size) this.send()
    }
    return !this.ended
  }

  send() {
    const samples = this.chunk
    let sum = 0
    for (const sample of samples) sum += sample * sample
    const rms = Math.sqrt(sum / samples.length)
    this.port.postMessage({ samples, rms, sampleRate }, [samples.buffer])
    this.chunk = new Float32Array(this.size)
    this.filled = 0
  }
}

registerProcessor('orvanta-pcm-capture', PcmCaptureProcessor)
