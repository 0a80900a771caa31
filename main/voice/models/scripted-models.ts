// Manifest entries as a model server lists them.

const entry = (id: string, name: string) => ({
  id,
  name,
  archive: `${name}.tar.bz2`,
  sha256: 'a'.repeat(64),
  size: 100,
  label: id.charAt(0).toUpperCase() + id.slice(1),
})

/**
 * Digest and size are fillers from `entry`, enough for being listed but not for a download.
 */
export const recognizer = () => ({
  ...entry('listener', 'practice-listener'),
  kind: 'stt',
  files: { encoder: 'e.onnx', decoder: 'd.onnx', joiner: 'j.onnx', tokens: 'tokens.txt' },
})

/**
 * The name also becomes the archive's and the installed folder's: `clara` gives
 * `voice-clara.tar.bz2` and `voice-clara`.
 */
export const voice = (id = 'clara') => ({
  ...entry(id, `voice-${id}`),
  kind: 'tts',
  files: { model: 'voice.onnx', tokens: 'tokens.txt', dataDir: 'data' },
})

export const manifestWith = (...voices: unknown[]) => ({ schemaVersion: 1, models: [recognizer(), ...voices] })
