import { act, render, screen, waitFor } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { expect, it, vi } from 'vitest'
import type { VoiceModelStatus, VoiceNote, VoiceShortcutStatus } from '../../shared/voice.ts'
import { phaseLabel } from './voice-models.tsx'
import { barHeights, VynAiVoiceNote } from './voice-note.tsx'
import { VynAiVoiceSettings } from './voice-settings.tsx'

const voice = (id: string, more: Partial<VoiceModelStatus> = {}): VoiceModelStatus => ({
  id,
  kind: 'tts',
  label: id,
  size: 63_000_000,
  phase: 'ready',
  progress: 1,
  ...more,
})
const settings = { music: false, volume: 0.9, voice: 'gone' }
const nothing = () => undefined

it.each([
  [[], Array(40).fill(12)],
  [
    [1, 0.5],
    [...Array(20).fill(100), ...Array(20).fill(50)],
  ],
  [Array.from({ length: 200 }, (_, at) => at / 100), Array.from({ length: 40 }, (_, at) => Math.max(12, at))],
])('draws the peaks %j', (peaks, bars) => expect(barHeights(peaks)).toEqual(bars))

it('shows a note, and what was said in it', async () => {
  const onStop = vi.fn()
  const note = { durationMs: 59_600, peaks: [] as number[] } as VoiceNote
  render(<VynAiVoiceNote note={note} kind="owner" transcript="" playing onPlay={nothing} onStop={onStop} />)
  await userEvent.click(screen.getByRole('button', { name: 'Pause your voice note', pressed: true }))
  expect(onStop).toHaveBeenCalledOnce()
  screen.getByLabelText('Duration 1:00')
  await userEvent.click(screen.getByRole('button', { name: 'Show transcription' }))
  expect(screen.getByText('No transcription is available for this note.').hidden).toBe(false)
})

it.each<[Partial<VoiceModelStatus>, string]>([
  [{ phase: 'missing' }, '60 MB'],
  [{ phase: 'downloading', progress: 0.424 }, 'Downloading 42%'],
  [{ phase: 'error', error: 'No space' }, 'No space'],
  [{ phase: 'error' }, 'Failed'],
])('says of %j: %s', (status, label) => expect(phaseLabel(voice('a', status))).toBe(label))

it('offers the voices that are there, and those to download', async () => {
  const onDownloadVoice = vi.fn()
  const common = { settings, onDownloadVoice, onChange: nothing, onClose: nothing }
  const models = (...list: VoiceModelStatus[]) => ({ manifestLoaded: true, models: list }) as const
  const { rerender } = render(<VynAiVoiceSettings {...common} models={null} />)
  screen.getByText('Checking voice models…')
  rerender(<VynAiVoiceSettings {...common} models={models(voice('Ada'), voice('Ben', { phase: 'missing' }))} />)
  expect(screen.queryByRole('combobox')).toBeNull()
  await userEvent.click(screen.getByRole('button', { name: 'Download the Ben voice' }))
  expect(onDownloadVoice).toHaveBeenCalledWith('Ben')
  rerender(<VynAiVoiceSettings {...common} models={models(voice('Ben', { phase: 'downloading', progress: 0 }))} />)
  screen.getByText('Downloading 0%')
  const recognizer = (phase: VoiceModelStatus['phase']) => voice('Listener', { kind: 'stt', phase })
  rerender(<VynAiVoiceSettings {...common} models={models(voice('Ben'), recognizer('extracting'))} />)
  screen.getByText('Listener')
  rerender(<VynAiVoiceSettings {...common} models={models(voice('Ben'), recognizer('missing'))} />)
  expect(screen.queryByText('Listener')).toBeNull()
  rerender(<VynAiVoiceSettings {...common} models={models(voice('Ada'), voice('Ben', { default: true }))} />)
  expect(screen.getByRole('combobox', { name: "Vyn's voice" }).textContent).toBe('Ben')
  rerender(<VynAiVoiceSettings {...common} models={{ manifestLoaded: false, error: 'fetch failed', models: [] }} />)
  screen.getByText('fetch failed')
})

it('saves the shortcut as it is written, together with its switch', async () => {
  const status: VoiceShortcutStatus = {
    enabled: false,
    accelerator: 'Control+K',
    signedIn: true,
    supported: true,
    registered: false,
    message: 'The voice shortcut is off.',
  }
  let tell: (status: VoiceShortcutStatus) => void = nothing
  const configure = vi.fn(async (change: object) => ({ ...status, ...change, accelerator: 'Alt+K' }))
  const onStatus = (listener: typeof tell) => {
    tell = listener
    return nothing
  }
  Object.assign(window, { orvanta: { voiceShortcut: { status: async () => status, configure, onStatus } } })
  render(
    <VynAiVoiceSettings
      live
      settings={settings}
      models={null}
      onDownloadVoice={nothing}
      onChange={nothing}
      onClose={nothing}
    />,
  )
  const field = await screen.findByRole<HTMLInputElement>('textbox')
  await userEvent.clear(field)
  await userEvent.type(field, 'alt+k')
  act(() => tell({ ...status, message: 'Paused' }))
  await screen.findByText('Paused')
  expect(field.value).toBe('alt+k')
  await userEvent.click(screen.getByRole('switch', { name: 'Enable voice shortcut' }))
  expect(configure).toHaveBeenCalledWith({ enabled: true, accelerator: 'alt+k' })
  await waitFor(() => expect(field.value).toBe('Alt+K'))
  configure.mockRejectedValue(new Error('Sign in again before changing the voice shortcut.'))
  await userEvent.click(screen.getByRole('button', { name: 'Save shortcut' }))
  expect((await screen.findByRole('alert')).textContent).toBe('Sign in again before changing the voice shortcut.')
})
