/*
 * Puts the product editor on screen, for a new product or a stored one, and saves what was
 * entered. The answers of `useEditorAnswers` fill one draft; the open card reads that draft's form
 * and hands changes back as functions from draft to draft, built on the rules of
 * `product-form.ts`. Draft and rights together decide which tabs show, whether saving is possible
 * and which reason the toolbar gives. A save goes from `requestSave`, through a question if there
 * is opening stock, to `save`, which reads the permitted fields again before it builds the
 * payload.
 */
import { useQueryClient } from '@tanstack/react-query'
import { ArrowLeft, Check, LockKeyhole } from 'lucide-react'
import { type ReactNode, useMemo, useState } from 'react'
import type { NewProductPayload } from '../../../../shared/requests/products.ts'
import {
  Button,
  ComposerColumns,
  ComposerNotices,
  ComposerToolbar,
  ConfirmDialog,
  ErrorState,
  Notice,
  PageLoader,
  resolveCurrency,
  StateView,
  Tabs,
  TypedNumbers,
  useUnsaved,
} from '../../../kit/index.ts'
import { refreshAfterSave, SaveFailure, useNewerVersion } from '../../../record-frame/index.ts'
import {
  navigate,
  pathSegment,
  SaveButton,
  useAppStore,
  useSaveShortcut,
  useSaving,
  useScopeInView,
  writeBusiness,
} from '../../../shell/index.ts'
import type { ProductComposerOptions, ProductFormRecord } from '../product-record.ts'
import type { CardProps } from './card-props.ts'
import { DescriptionCard } from './description-card.tsx'
import { useEditorAnswers } from './editor-answers.ts'
import { GeneralCard } from './general-card.tsx'
import { ImagesCard } from './images-card.tsx'
import { PricesCard } from './prices-card.tsx'
import styles from './product-composer.module.css'
import {
  blockedReason,
  changeField,
  chooseImage,
  dropImage,
  type EditorRights,
  editorRights,
  newProduct,
  openingRows,
  type ProductDraft,
  type ProductFormState,
  savePayload,
  storedProduct,
} from './product-form.ts'
import { ProductPreview } from './product-preview.tsx'
import { StockCard } from './stock-card.tsx'
import { VariationsCard } from './variations-card.tsx'

const PRODUCTS = '/inventory/products'
const pageOf = (id: string) => `/inventory/${pathSegment(id)}`

type Section = 'general' | 'description' | 'images' | 'variations' | 'prices' | 'inventory'

/**
 * Lists each section with its label and whether it is present, then keeps the present ones in this
 * order. "General" is present whatever the rights, so there is a tab left to fall back to.
 * Switching the type to "variable" can bring in "Variations" and turns "Product Prices" into
 * "Units", as such a product has no price of its own.
 */
const sectionsOf = (
  { productType, maintainStock }: ProductFormState,
  { isNew, sees, may }: EditorRights,
): { value: Section; label: string }[] => {
  const isVariable = productType === 'variable'
  const sections: readonly (readonly [Section, string, boolean])[] = [
    ['general', 'General', true],
    ['description', 'Description', sees('description')],
    ['images', 'Images', sees('imageUrl') || may('imageUpload') || may('removeImage')],
    ['variations', 'Variations', isVariable && (sees('variantAttributes') || sees('variants'))],
    [
      'prices',
      isVariable ? 'Units' : 'Product Prices',
      sees('units') || (!isVariable && (sees('sellingPrice') || sees('buyingPrice'))),
    ],
    isNew
      ? [
          'inventory',
          maintainStock && sees('openingStock') ? 'Opening Stock' : 'Availability',
          sees('maintainStock') || sees('company') || sees('openingStock'),
        ]
      : ['inventory', 'Inventory', sees('stock')],
  ]
  return sections.flatMap(([value, label, present]) => (present ? { value, label } : []))
}

/** The address of the picture that the product would have after saving; empty for none. */
const pictureOf = (
  { removeImage, imageUrl }: ProductFormState,
  { isNew, sees, may }: EditorRights,
  chosen: string,
): string => {
  // Applies to a stored product alone: whoever may neither see nor change its picture gets none in
  // the preview either.
  if (!isNew && !sees('imageUrl') && !may('imageUpload') && !may('removeImage')) return ''
  // A picture just chosen comes before everything else; without one, a removal hides the stored
  // address before it is saved.
  return chosen || (removeImage ? '' : (imageUrl ?? ''))
}

/** Writes a new product, or changes the one that `productId` names. */
export const ProductComposer = ({ productId }: { productId?: string }) => {
  const isNew = productId === undefined
  const { options, stored, failure, loading, optionsAreOld, readOptions, readPermitted } = useEditorAnswers(productId)
  const sessionCurrency = useAppStore(state => state.session?.currency)
  // Stays undefined until a tab is picked, which also tells the general card whether it may take
  // the focus.
  const [section, setSection] = useState<Section>()
  // One map for the life of the component, changed in place. Only the open card is rendered, so
  // what has to outlast a change of tab can't live in the card itself.
  const [typedNumbers] = useState(() => new Map<string, string>())

  // Filled once; later answers change what may be written, never what was typed.
  const [draft, setDraft] = useState<ProductDraft>()
  const { newer, isUnread, begin, saveOwn } = useNewerVersion<ProductFormRecord>('product')
  // Replaces the whole draft: the set of changed fields starts empty, and prices put aside for
  // other currencies go with the old draft.
  const fill = (product: ProductFormRecord | undefined, choices: ProductComposerOptions) => {
    const { company } = useAppStore.getState().filters
    setDraft({ form: product ? storedProduct(product, choices) : newProduct(choices, company), changed: new Set() })
    begin(product)
  }
  // Sets state while rendering, which React allows as long as a condition ends it; here that is
  // `!draft`. An edit also waits until the stored answer carries the asked-for `itemCode`, so that
  // another product's answer can't fill the form.
  if (!draft && options && (isNew || stored?.itemCode === productId)) fill(stored, options)

  const image = draft?.form.imageUpload
  // Millions of characters: written once, not at every key.
  const chosenPicture = useMemo(() => (image ? `data:${image.mimeType};base64,${image.dataBase64}` : ''), [image])

  const client = useQueryClient()
  const saving = useSaving(draft?.form.itemName ?? '', 'This product could not be saved')
  const [asking, setAsking] = useState(false)
  const rights = options && editorRights(productId, options, stored)
  const reason = draft ? blockedReason(draft, isNew) : ''
  // Also proves to TypeScript that there is a draft, which `save` relies on once it has tested
  // `canSave`.
  const canSave = draft !== undefined && rights?.write === true && reason === '' && !saving.running

  const save = () => {
    // The question about opening stock may be answered well after it was asked, and its answer
    // comes straight here, so `canSave` is tested again.
    if (!canSave || isUnread()) return
    saving.save(async mayGoOn => {
      const { permitted, now } = await readPermitted()
      mayGoOn()
      const payload = savePayload(draft, { isNew, permitted, companies: useAppStore.getState().session?.companies })
      // Happens when each changed field has lost its permission: with only `brand` changed and
      // `brand` no longer permitted, the payload is `{}`. Throwing here keeps an empty write from
      // being sent.
      if (!isNew && Object.keys(payload).length === 0) {
        throw new Error('No permitted product changes are available to save.')
      }
      // Of its picture, a stored product tells the address alone. A new one gets its address from the site.
      const imageUrl = payload.removeImage ? '' : undefined
      // Only `saveOwn` is told of `imageUrl`; the body that is written carries the plain payload.
      const changes = payload.imageUpload || payload.removeImage ? { ...payload, imageUrl } : payload
      // The form is complete, and whoever may make products may write what each of them needs.
      const body = isNew ? { payload: payload as NewProductPayload } : { name: productId, payload }
      const { id } = await saveOwn(changes, now, () => writeBusiness('save_product', body))
      refreshAfterSave(client, { domain: 'inventory', id })
      return pageOf(id)
    })
  }
  // Counts only rows with a quantity above zero, so emptied rows don't bring up the question.
  const openings = draft && isNew ? openingRows(draft.form).length : 0
  const requestSave = () => {
    if (canSave && openings > 0) setAsking(true)
    else save()
  }
  // Takes the same way as the button, so the shortcut can't pass by the question about opening
  // stock.
  useSaveShortcut(requestSave)
  // Values that were filled in for the user aren't in `changed`, so an untouched new form can be
  // left freely.
  useUnsaved(() => draft !== undefined && draft.changed.size > 0)
  // Lets an untouched new form take up the company now in view. After the first changed field the
  // form stays as it is.
  useScopeInView(() => {
    if (isNew && options && draft?.changed.size === 0) fill(undefined, options)
  })

  // These returns come after the hooks, which React needs to run in the same order at every
  // render. Failure and loading go first, because missing options would otherwise look like
  // missing permission.
  if (failure) return <ErrorState {...failure} />
  if (loading) return <PageLoader />
  if (!options || !rights?.write || !draft) return <ProductAccessState isEditing={!isNew} />

  const { form } = draft
  const sections = sectionsOf(form, rights)
  // The picked tab can disappear, as "Variations" does when the type goes back to "single".
  // "General" is then shown, while `section` keeps the pick in case the tab returns.
  const open = sections.find(({ value }) => value === section)?.value ?? 'general'
  const picture = pictureOf(form, rights, chosenPicture)
  const currency = resolveCurrency(
    options.companies.find(({ name }) => name === form.company)?.currency,
    sessionCurrency,
  )
  // Works on the latest draft and not on the rendered one, so two changes in quick succession
  // don't undo each other.
  const change = (next: (now: ProductDraft) => ProductDraft) => setDraft(now => now && next(now))
  const card: CardProps = {
    form,
    options,
    rights,
    // Fields that may not be written are ignored here, whatever a card offers. The companies go
    // along because a change of company may also change the currency of the prices.
    set: (field, value) => {
      if (rights.may(field)) change(now => changeField(now, field, value, options.companies))
    },
  }
  // Functions and not elements, so that only the open card is built.
  const cards: Record<Section, () => ReactNode> = {
    general: () => <GeneralCard {...card} takesFocus={section === undefined} readOptions={readOptions} />,
    description: () => <DescriptionCard {...card} saving={saving.running} />,
    images: () => (
      <ImagesCard
        picture={picture}
        chosen={image !== undefined}
        rights={rights}
        onChoose={image => change(now => chooseImage(now, image))}
        onRemove={removesStored => change(now => dropImage(now, removesStored))}
      />
    ),
    // The attributes as last read from the server, not as they stand in the form; an empty list
    // for a new product.
    variations: () => (
      <VariationsCard {...card} storedAttributes={stored?.variantAttributes?.map(({ attribute }) => attribute) ?? []} />
    ),
    prices: () => <PricesCard {...card} currency={currency} />,
    inventory: () => <StockCard {...card} currency={currency} />,
  }
  const saveLabel = isNew ? 'Create product' : 'Update product'

  return (
    <>
      <ComposerToolbar
        caption="Inventory / Products"
        title={isNew ? 'New Product' : `Edit ${form.itemName || productId}`}
        backLabel="Back to products"
        blocked={saving.running ? '' : reason}
        onBack={() => navigate(isNew ? PRODUCTS : pageOf(productId))}
      >
        <SaveButton label={saveLabel} icon={Check} saving={saving.running} canSave={canSave} onSave={requestSave} />
      </ComposerToolbar>
      <ComposerNotices>
        {optionsAreOld && (
          <Notice tone="danger">Product options could not be refreshed. Your unsaved changes are preserved.</Notice>
        )}
        <SaveFailure
          saving={saving}
          newer={newer}
          open={version => {
            fill(version, options)
            // The typed texts belong to the draft that was just replaced and must go with it.
            typedNumbers.clear()
          }}
        />
        {draft.pricesDropped && (
          <Notice tone="warning" onDismiss={() => change(now => ({ ...now, pricesDropped: false }))}>
            {form.company} uses another currency, so the prices were taken out. Enter them again in that currency.
          </Notice>
        )}
      </ComposerNotices>
      <div className={styles.tabs}>
        <Tabs label="Product sections" tabs={sections} value={open} onChange={setSection} />
      </div>
      <ComposerColumns busy={saving.running} side={<ProductPreview form={form} picture={picture} rights={rights} />}>
        <TypedNumbers value={typedNumbers}>{cards[open]()}</TypedNumbers>
      </ComposerColumns>
      <ConfirmDialog
        open={asking}
        title={`Create this product and submit opening stock for ${openings} business ${openings === 1 ? 'location' : 'locations'}?`}
        confirm="Create product"
        onClose={() => setAsking(false)}
        onConfirm={() => {
          setAsking(false)
          save()
        }}
      >
        This will create a submitted Stock Reconciliation in Orvanta.
      </ConfirmDialog>
    </>
  )
}

/** For those who may see products but not write this one. */
const ProductAccessState = ({ isEditing }: { isEditing: boolean }) => (
  <StateView
    icon={LockKeyhole}
    title={isEditing ? 'Editing this product is unavailable' : 'Creating products is unavailable'}
    role="status"
    action={
      <Button icon={ArrowLeft} onClick={() => navigate(PRODUCTS)}>
        Back to products
      </Button>
    }
  >
    Your current permissions do not allow this action.
  </StateView>
)
