import { Check, CircleAlert } from 'lucide-react'
import { type FocusEvent, type FormEvent, useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react'
import {
  MAX_PROJECT_DESCRIPTION_LENGTH,
  MAX_PROJECT_INSTRUCTIONS_LENGTH,
  MAX_PROJECT_NAME_LENGTH,
  type VynAiProject,
} from '../../../shared/assistant/index.ts'
import { Button, isFocusLost, Spinner, TextArea, TextField, useOneRun } from '../../kit/index.ts'
import { useAppStore } from '../../shell/index.ts'
import { useVynAiLibrary } from '../library/use-library.ts'
import { unsavedTexts } from '../unsaved-texts.ts'
import styles from './project-page.module.css'

type Texts = Pick<VynAiProject, 'name' | 'description' | 'instructions'>
type TextKey = keyof Texts

const SAVED_FOR = 2_000

/** True for a while after each success. */
const useSaved = () => {
  const [saved, setSaved] = useState(0)
  useEffect(() => {
    if (saved === 0) return
    const timer = setTimeout(() => setSaved(0), SAVED_FOR)
    return () => clearTimeout(timer)
  }, [saved])
  return { saved: saved > 0, tellSaved: () => setSaved(count => count + 1) }
}

/** Fields are disabled while they are saved: whoever has gone on to the next one finds the focus there again. */
const useKeptFocus = (saving: boolean) => {
  const field = useRef<HTMLElement | null>(null)
  useEffect(() => {
    if (!saving && isFocusLost()) field.current?.focus()
  }, [saving])
  return {
    onFocus: ({ target }: FocusEvent<HTMLElement>) => {
      field.current = target
    },
    onBlur: () => {
      if (!saving) field.current = null
    },
  }
}

/** Calls the newest `leave` when the form goes away: whoever goes by a key never leaves the field first. */
const useLeaving = (leave: () => void) => {
  const latest = useRef(leave)
  useLayoutEffect(() => {
    latest.current = leave
  })
  useLayoutEffect(() => () => latest.current(), [])
}

/** What the user may say about a project. Each field is saved when it is left. */
export const ProjectForm = ({ project }: { project: VynAiProject }) => {
  const { get, updateProject } = useVynAiLibrary()
  const [unsaved] = useState(() => unsavedTexts<Partial<Texts>>('project'))
  // The form may go because the session has ended.
  const [author] = useState(() => useAppStore.getState().session)
  /** Texts that differ from the project's own; the others follow it. */
  const [edits, setEdits] = useState(() => unsaved.of(project.id) ?? {})
  const { running, failure, run, isShown } = useOneRun('The project could not be saved.')
  const { saved, tellSaved } = useSaved()
  const focus = useKeptFocus(running)

  const texts: Texts = { ...project, ...edits }
  const name = texts.name.trim()
  const isValid = name !== '' && name.length <= MAX_PROJECT_NAME_LENGTH
  const wanted: Texts = { ...texts, name }
  const changed = (['name', 'description', 'instructions'] as const).filter(key => wanted[key] !== project[key])

  const write = (key: TextKey, text: string) =>
    setEdits(({ [key]: _, ...others }) => (text === project[key] ? others : { ...others, [key]: text }))

  const patchOf = (keys: readonly TextKey[]) =>
    Object.fromEntries(keys.map(key => [key, wanted[key]])) as Partial<Texts>
  const notice = `What you wrote in “${project.name}” could not be saved. Open the project to save it.`
  /** The assistant goes on with the old instructions, and the form that would tell has gone. */
  const keepUnsaved = (patch: Partial<Texts>) => {
    if (!get().projects.some(({ id }) => id === project.id)) return
    unsaved.keep(project.id, { ...unsaved.take(project.id), ...patch })
    if (author) useAppStore.getState().tellFailedSave({ author, message: notice })
  }
  const save = (keys: readonly TextKey[]) => {
    if (keys.length === 0 || (keys.includes('name') && !isValid)) return
    const patch = patchOf(keys)
    void run(async () => {
      const saving = updateProject(project.id, patch)
      // From the click on the project shows the new texts: the form can let go of its own.
      for (const key of keys) if (edits[key] === patch[key]) setEdits(({ [key]: _, ...others }) => others)
      try {
        await saving
      } catch (reason) {
        // The project shows its old texts again. What was written stays in the form, to be saved once more.
        if (isShown()) setEdits(others => ({ ...patch, ...others }))
        else keepUnsaved(patch)
        throw reason
      }
      tellSaved()
    })
  }
  // From here on the form has it. What is kept later is for the next one.
  const takeUnsaved = useEffectEvent(() => {
    if (!unsaved.take(project.id)) return
    const { failedSaves, forgetFailedSave } = useAppStore.getState()
    for (const failure of failedSaves) if (failure.message === notice) forgetFailedSave(failure)
  })
  useEffect(() => takeUnsaved(), [])
  useLeaving(() => {
    const keys = changed.filter(key => key !== 'name' || isValid)
    if (keys.length === 0) return
    const patch = patchOf(keys)
    updateProject(project.id, patch).catch(() => keepUnsaved(patch))
  })
  const field = (key: TextKey) => ({
    disabled: running,
    value: texts[key],
    onChange: ({ target }: { target: { value: string } }) => write(key, target.value),
    onBlur: () => save(changed.filter(one => one === key)),
  })
  const submit = (event: FormEvent) => {
    event.preventDefault()
    save(changed)
  }
  return (
    <form aria-label="Project details" className={styles.form} onSubmit={submit} {...focus}>
      <TextField
        label="Name"
        required
        limits={{ maximum: MAX_PROJECT_NAME_LENGTH }}
        autoComplete="off"
        {...field('name')}
        error={isValid ? null : `Use 1 to ${MAX_PROJECT_NAME_LENGTH} characters for the name.`}
      />
      <TextArea
        label="Description"
        rows={2}
        maxLength={MAX_PROJECT_DESCRIPTION_LENGTH}
        placeholder="What this project is for"
        {...field('description')}
      />
      <TextArea
        label={
          <>
            Instructions <small>Vyn follows these in every chat in this project</small>
          </>
        }
        rows={6}
        maxLength={MAX_PROJECT_INSTRUCTIONS_LENGTH}
        placeholder="How Vyn should approach these chats: what to prioritise, which records matter, how to phrase answers."
        {...field('instructions')}
      />
      <footer>
        {failure ? (
          <p role="alert" className={styles.failure}>
            <CircleAlert />
            {failure}
          </p>
        ) : saved ? (
          <p role="status" className={styles.saved}>
            <Check />
            Saved
          </p>
        ) : (
          <p>Changes save when you leave a field.</p>
        )}
        <Button
          type="submit"
          variant="primary"
          disabled={running || changed.length === 0 || !isValid}
          aria-busy={running}
        >
          {running && <Spinner />}
          {running ? 'Saving…' : 'Save'}
        </Button>
      </footer>
    </form>
  )
}
