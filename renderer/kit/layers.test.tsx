/*
 * Checks which layer closes on an Escape or a press beside it, and where the focus goes when a
 * dialog closes or a button is busy for a while. Small components hold the open state, so that
 * closing really takes dialogs and buttons off the page. Closing and moving the focus may take a
 * moment, which is why many checks wait; those after a plain rerender expect the focus at once.
 */
import { act, cleanup, render, screen, waitFor } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { useState } from 'react'
import { afterEach, expect, it, vi } from 'vitest'
import { Button } from './button.tsx'
import { ConfirmDialog, Dialog } from './dialog.tsx'

afterEach(cleanup)

/** Two layers that don't know of each other, as a record and the search over it. */
const Layers = () => {
  // The search stands first in the tree but opens last, so the order of the tree can't tell which
  // layer is in front.
  const [record, setRecord] = useState(true)
  const [search, setSearch] = useState(false)
  return (
    <>
      <Dialog open={search} title="Search" onClose={() => setSearch(false)}>
        <input aria-label="Words" />
      </Dialog>
      <Dialog open={record} title="Record" onClose={() => setRecord(false)}>
        <button type="button" onClick={() => setSearch(true)}>
          Find
        </button>
      </Dialog>
    </>
  )
}

it('closes only the layer in front, also when the focus got lost', async () => {
  const user = userEvent.setup()
  // Includes hidden dialogs, since a layer behind another may be hidden from assistive technology.
  // The text is title and content run together, hence "RecordFind".
  const names = () => screen.queryAllByRole('dialog', { hidden: true }).map(({ textContent }) => textContent)
  // Sent from the body, as when no element has the focus, so the key doesn't pass through either
  // dialog on its way up.
  const pressEscape = () =>
    act(() => void document.body.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true })))
  render(<Layers />)
  await user.click(screen.getByText('Find'))
  await screen.findByLabelText('Words')
  pressEscape()
  await waitFor(() => expect(names()).toEqual(['RecordFind']))
  pressEscape()
  await waitFor(() => expect(names()).toEqual([]))
})

it('closes with one Escape while its focused button shows its name', async () => {
  // The dialog stays open whatever this is told, so a second call for the same key would be
  // counted.
  const onClose = vi.fn()
  const user = userEvent.setup()
  render(
    <Dialog open title="Record" onClose={onClose}>
      Nothing to fill in
    </Dialog>,
  )
  await waitFor(() => expect(document.activeElement).toBe(screen.getByRole('button', { name: 'Close' })))
  // Waits for the name to appear as text, because the Escape has to come while it is showing.
  await screen.findByText('Close')
  await user.keyboard('{Escape}')
  expect(onClose).toHaveBeenCalledOnce()
})

it('takes the focus back after an attempt that failed', async () => {
  const question = (busy: boolean) => (
    <ConfirmDialog open title="Delete?" confirm="Delete" busy={busy} onConfirm={() => {}} onClose={() => {}}>
      It will be gone.
    </ConfirmDialog>
  )
  const { rerender } = render(question(false))
  const confirm = screen.getByRole('button', { name: 'Delete' })
  await waitFor(() => expect(document.activeElement).toBe(confirm))
  // A browser takes the focus from what it disables.
  confirm.blur()
  rerender(question(true))
  rerender(question(false))
  // The focus comes back to Cancel, not to the confirming button that had it before, so another
  // Enter doesn't repeat the deletion.
  expect(document.activeElement).toBe(screen.getByRole('button', { name: 'Cancel' }))
})

/** What is confirmed here takes away the button that asked. */
const Record = () => {
  const [asking, setAsking] = useState(false)
  const [gone, setGone] = useState(false)
  return (
    <Dialog open title="Record" onClose={() => {}}>
      {!gone && (
        <button type="button" onClick={() => setAsking(true)}>
          Remove
        </button>
      )}
      <ConfirmDialog
        open={asking}
        title="Remove?"
        confirm="Yes"
        closesBeside
        onClose={() => setAsking(false)}
        onConfirm={() => {
          // Both changes land in one render: the question closes at the moment its button
          // disappears, and the focus can't return there.
          setAsking(false)
          setGone(true)
        }}
      >
        It will be gone.
      </ConfirmDialog>
    </Dialog>
  )
}

it('closes a question beside it without its layer, which keeps the focus after a yes', async () => {
  const user = userEvent.setup()
  render(
    <>
      <button type="button">Behind</button>
      <Record />
    </>,
  )
  const remove = screen.getByText('Remove')
  await user.click(remove)
  await screen.findByRole('alertdialog')
  // Backdrops follow the order of opening, so the last one belongs to the question. A press on it
  // counts as a no because of `closesBeside`.
  await user.click([...document.querySelectorAll('[class*=backdrop]')].at(-1) as Element)
  await waitFor(() => expect(document.activeElement).toBe(remove))
  expect(screen.queryByRole('alertdialog')).toBeNull()
  await user.click(remove)
  await user.click(await screen.findByRole('button', { name: 'Yes' }))
  // With Remove gone, the focus has to stay inside the record, on its Close button, and not reach
  // the button behind.
  await waitFor(() => expect(document.activeElement).toBe(screen.getByRole('button', { name: 'Close' })))
})

/** As a list whose entries have a menu each. */
const Entries = () => {
  // One state for both facts: "gone" closes the question and removes the button together. Here no
  // dialog lies around them that could take the focus.
  const [state, setState] = useState<'there' | 'asked' | 'gone'>('there')
  return (
    <>
      {state !== 'gone' && (
        <button type="button" onClick={() => setState('asked')}>
          Delete
        </button>
      )}
      <ConfirmDialog
        open={state === 'asked'}
        title="Delete?"
        confirm="Yes"
        onClose={() => setState('there')}
        onConfirm={() => setState('gone')}
      >
        It will be gone.
      </ConfirmDialog>
    </>
  )
}

it('gives the focus to nothing from earlier when the button that asked is gone after a yes', async () => {
  const user = userEvent.setup()
  const Earlier = () => {
    const [open, setOpen] = useState(false)
    return (
      <>
        <button type="button" onClick={() => setOpen(true)}>
          Earlier
        </button>
        <Dialog open={open} title="News" onClose={() => setOpen(false)}>
          None
        </Dialog>
      </>
    )
  }
  render(
    <>
      <Earlier />
      <Entries />
    </>,
  )
  // Opening and closing this dialog first leaves an earlier button that has had the focus returned
  // to it and is still on the page, a tempting wrong target later.
  const earlier = screen.getByText('Earlier')
  await user.click(earlier)
  await user.click(await screen.findByRole('button', { name: 'Close' }))
  await waitFor(() => expect(document.activeElement).toBe(earlier))
  const remove = screen.getByText('Delete')
  await user.click(remove)
  // After a no the button still exists and gets the focus back; the yes below differs just in that
  // it is gone.
  await user.click(await screen.findByRole('button', { name: 'Cancel' }))
  await waitFor(() => expect(document.activeElement).toBe(remove))
  await user.click(remove)
  await user.click(await screen.findByRole('button', { name: 'Yes' }))
  await waitFor(() => expect(screen.queryByRole('alertdialog')).toBeNull())
  // The body has the focus when no element does, so neither Earlier nor anything else was given
  // it.
  expect(document.activeElement).toBe(document.body)
})

// The same element lives through all three renders, so the focus can return to it. It is taken
// away by hand while loading, and must be back right after the last render, without waiting.
it('gives a button that was pressed the focus back once its work is done', () => {
  const { rerender } = render(<Button>Save</Button>)
  const button = screen.getByRole('button')
  button.focus()
  rerender(<Button loading>Save</Button>)
  // As the browser does with whatever is disabled.
  button.blur()
  rerender(<Button>Save</Button>)
  expect(document.activeElement).toBe(button)
})
