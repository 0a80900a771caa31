import { useQueryClient } from '@tanstack/react-query'
import { Plus } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import { name as recordName } from '../../../../shared/requests/common.ts'
import { Button, IconButton, isFocusLost, Notice, TextField, useOneRun } from '../../../kit/index.ts'
import { refreshAfter, releaseCapabilitiesForBackend, useAppStore, writeBusiness } from '../../../shell/index.ts'
import type { ProductComposerOptions } from '../product-record.ts'
import styles from './product-composer.module.css'

const kinds = {
  category: {
    endpoint: 'create_product_category',
    capability: 'inventoryProductCategoryCreate',
    permission: 'canCreateItemGroup',
  },
  brand: { endpoint: 'create_product_brand', capability: 'inventoryProductBrandCreate', permission: 'canCreateBrand' },
} as const

/** Makes a category or a brand that the lists don't have yet. */
export const useNameCreation = (
  kind: keyof typeof kinds,
  {
    offered,
    options,
    readOptions,
    onCreated,
  }: {
    /** The product's own field may be written. */
    offered: boolean
    options: ProductComposerOptions
    readOptions: () => Promise<ProductComposerOptions | undefined>
    onCreated: (name: string) => void
  },
) => {
  const { endpoint, capability, permission } = kinds[kind]
  const backend = useAppStore(state => state.session?.backend)
  const isReleased = releaseCapabilitiesForBackend(backend)[capability]
  const client = useQueryClient()
  const [open, setOpen] = useState(false)
  const [name, setName] = useState('')
  const { running, failure, forget, run } = useOneRun(`This ${kind} could not be created`)
  const opener = useRef<HTMLButtonElement>(null)
  const isCreated = useRef(false)
  // The field that had the focus is gone, and the button beside it was off until now.
  useEffect(() => {
    if (running || !isCreated.current) return
    isCreated.current = false
    if (isFocusLost()) opener.current?.focus()
  }, [running])
  const wanted = name.trim()
  const Kind = kind === 'brand' ? 'Brand' : 'Category'

  const create = () => {
    if (wanted === '') return
    void run(async () => {
      if (!isReleased) throw new Error(`${Kind} creation is unavailable for this backend.`)
      if ((await readOptions())?.[permission] !== true) {
        throw new Error(`${Kind} creation permission is no longer available.`)
      }
      const created = await writeBusiness(endpoint, { name: wanted })
      onCreated(created.name)
      setName('')
      setOpen(false)
      isCreated.current = true
      void refreshAfter(client, 'productNames')
    })
  }
  return {
    /** Stands beside the field. */
    button: isReleased && offered && options[permission] === true && (
      <IconButton
        ref={opener}
        kind="bordered"
        className={styles.create}
        label={`Create ${kind}`}
        icon={Plus}
        aria-expanded={open}
        disabled={running}
        onClick={() => {
          setOpen(!open)
          forget()
        }}
      />
    ),
    /** Opens below it. */
    row: open && (
      <form
        className={styles.creation}
        onSubmit={event => {
          event.preventDefault()
          create()
        }}
      >
        <TextField
          autoFocus
          label={`New ${kind} name`}
          quietLabel
          placeholder={`${Kind} name`}
          limits={recordName}
          value={name}
          onChange={({ target }) => setName(target.value)}
        />
        <Button type="submit" loading={running} disabled={wanted === ''}>
          Add {kind}
        </Button>
        {failure && <Notice tone="danger">{failure}</Notice>}
      </form>
    ),
  }
}
