import { act, renderHook } from '@testing-library/react'
import { expect, it, vi } from 'vitest'
import type { OrvantaBridge } from '../../bridge/index.ts'
import { useVoiceShortcutListening } from './voice-shortcut-listening.ts'

it('begins once for each press, as soon as the page is ready', async () => {
  let requestId = 'first'
  let press = () => {}
  const pending = vi.fn(async () => ({ requestId, expiresAt: 0 }))
  const bridge = {
    pending,
    onRequested(listener: () => void) {
      press = listener
      return () => undefined
    },
  } as unknown as NonNullable<OrvantaBridge['voiceShortcut']>
  const start = vi.fn()
  const { rerender } = renderHook(ready => useVoiceShortcutListening({ bridge, session: 'mara', ready, start }), {
    initialProps: false,
  })
  await act(async () => press())
  expect(pending).not.toHaveBeenCalled()
  await act(async () => rerender(true))
  await act(async () => press())
  await act(async () => rerender(false))
  await act(async () => rerender(true))
  requestId = 'second'
  await act(async () => press())
  expect(start.mock.calls).toEqual([['first'], ['second']])
})
