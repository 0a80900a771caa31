/**
 * Gives the compiler types for two kinds of import: files taken as plain text through `?raw`, and
 * a native speech engine. For recognition, a stream takes in samples, `decode` runs while
 * `isReady` holds, and `getResult` reads the text so far. After an endpoint, `reset` readies the
 * stream for the next utterance. Speech goes the other way, from text to samples with their rate.
 * These are declarations only, so nothing checks them against the engine when it runs.
 */
declare module '*?raw' {
  const text: string
  export default text
}
// The calls of the speech engine that we use. It ships no types of its own.
declare module 'sherpa-onnx-node' {
  interface RecognizerStream {
    acceptWaveform(sound: { sampleRate: number; samples: Float32Array }): void
  }
  interface OnlineRecognizerConfig {
    featConfig: { sampleRate: number; featureDim: number }
    modelConfig: {
      transducer: { encoder: string; decoder: string; joiner: string }
      tokens: string
      numThreads: number
      provider: 'cpu'
      debug: number
    }
    decodingMethod: 'greedy_search'
    enableEndpoint: boolean
    /**
     * Seconds of silence that end an utterance even if nothing was recognised; the second rule
     * needs some recognised text first.
     */
    rule1MinTrailingSilence: number
    rule2MinTrailingSilence: number
    rule3MinUtteranceLength: number
  }
  class OnlineRecognizer {
    constructor(config: OnlineRecognizerConfig)
    createStream(): RecognizerStream
    isReady(stream: RecognizerStream): boolean
    decode(stream: RecognizerStream): void
    isEndpoint(stream: RecognizerStream): boolean
    reset(stream: RecognizerStream): void
    getResult(stream: RecognizerStream): { text: string }
  }
  interface Speech {
    samples: Float32Array
    sampleRate: number
  }
  class OfflineTts {
    constructor(config: {
      model: { vits: { model: string; tokens: string; dataDir: string }; numThreads: number; provider: 'cpu' }
      maxNumSentences: number
    })
    readonly sampleRate: number
    generateAsync(request: {
      text: string
      generationConfig: { speed: number; silenceScale: number; sid?: number }
      /**
       * True may hand over samples in native memory, which Electron's runtime refuses to wrap.
       */
      enableExternalBuffer: boolean
      /** False ends the speech after the sentence. */
      onProgress?(piece: { samples: Float32Array; progress: number }): boolean
    }): Promise<Speech>
  }
  const engine: { OnlineRecognizer: typeof OnlineRecognizer; OfflineTts: typeof OfflineTts }
  export default engine
}
