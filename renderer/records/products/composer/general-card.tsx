import { newProductFields, productFields } from '../../../../shared/requests/products.ts'
import { ComposerSection, NumberField, SelectField, Switch, TextField } from '../../../kit/index.ts'
import type { ProductComposerOptions } from '../product-record.ts'
import type { CardProps } from './card-props.ts'
import { useNameCreation } from './name-creation.tsx'
import styles from './product-composer.module.css'
import type { ProductFormState } from './product-form.ts'

const choicesOf = (values: readonly string[]) => values.map(value => ({ value, label: value }))

const switches = [
  { field: 'maintainStock', label: 'Manage stock', hint: 'Track quantities per business location' },
  { field: 'isSalesItem', label: 'Can be sold', hint: 'Available on sales invoices' },
  { field: 'isPurchaseItem', label: 'Can be purchased', hint: 'Available on purchase invoices' },
  { field: 'disabled', label: 'Disable product', hint: 'Hide from new transactions' },
] as const

const productTypes = [
  { value: 'single', label: 'Single' },
  { value: 'variable', label: 'Variable' },
  { value: 'variant', label: 'Variant' },
] as const

export const GeneralCard = ({
  form,
  options,
  rights: { isNew, sees, may },
  set,
  takesFocus,
  readOptions,
}: CardProps & {
  /** The editor has just opened; whoever comes back to this section stays on its tab. */
  takesFocus: boolean
  readOptions: () => Promise<ProductComposerOptions | undefined>
}) => {
  const creation = (field: 'itemGroup' | 'brand') => ({
    offered: may(field),
    options,
    readOptions,
    onCreated: (name: string) => set(field, name),
  })
  const newCategory = useNameCreation('category', creation('itemGroup'))
  const newBrand = useNameCreation('brand', creation('brand'))
  const isVariant = form.productType === 'variant'
  /** Where its variations can't be entered, such as at the POS, a variable product could never be saved. */
  const offersType = (type: ProductFormState['productType']) =>
    type === form.productType || type === 'single' || (type === 'variable' && may('variantAttributes'))
  const shownSwitches = switches.filter(({ field }) => sees(field) && (field !== 'disabled' || !isNew))

  return (
    <ComposerSection
      title="General product details"
      text="Use the same SKU, category and units shown throughout Orvanta."
    >
      <div className={styles.names}>
        {sees('itemCode') && (
          <TextField
            label="SKU *"
            placeholder="e.g. COFFEE-001"
            limits={newProductFields.itemCode}
            autoFocus={takesFocus && isNew}
            disabled={!isNew || !may('itemCode')}
            value={form.sku ?? form.itemCode}
            onChange={({ target }) => set('itemCode', target.value)}
          />
        )}
        {sees('itemName') && (
          <TextField
            label="Product name *"
            placeholder="e.g. Premium Coffee"
            limits={productFields.itemName}
            autoFocus={takesFocus && !isNew}
            disabled={!may('itemName')}
            value={form.itemName}
            onChange={({ target }) => set('itemName', target.value)}
          />
        )}
      </div>
      <div className={styles.row}>
        {sees('itemGroup') && (
          <div className={styles.creatable}>
            <SelectField
              label="Category *"
              value={form.itemGroup}
              choices={choicesOf(options.itemGroups)}
              disabled={!may('itemGroup')}
              onChange={value => set('itemGroup', value)}
            />
            {newCategory.button}
          </div>
        )}
        {sees('brand') && (
          <div className={styles.creatable}>
            <SelectField
              label="Brand"
              value={form.brand ?? ''}
              choices={[{ value: '', label: 'No brand' }, ...choicesOf(options.brands)]}
              disabled={!may('brand')}
              onChange={value => set('brand', value)}
            />
            {newBrand.button}
          </div>
        )}
      </div>
      {newCategory.row}
      {newBrand.row}
      <div className={styles.row}>
        {sees('stockUom') && (
          <SelectField
            label="Unit *"
            value={form.stockUom}
            choices={choicesOf(options.uoms)}
            disabled={!may('stockUom')}
            onChange={value => set('stockUom', value)}
          />
        )}
        {(sees('weightPerUnit') || sees('weightUom')) && (
          <div className={styles.weight}>
            {sees('weightPerUnit') && (
              <NumberField
                label="Weight per unit"
                name="weightPerUnit"
                min={0}
                disabled={!may('weightPerUnit')}
                value={form.weightPerUnit}
                onChange={value => set('weightPerUnit', value)}
              />
            )}
            {sees('weightUom') && (
              <TextField
                label="Weight unit"
                quietLabel={sees('weightPerUnit')}
                placeholder="Kg"
                limits={productFields.weightUom}
                disabled={!may('weightUom')}
                value={form.weightUom ?? ''}
                onChange={({ target }) => set('weightUom', target.value)}
              />
            )}
          </div>
        )}
        {sees('productType') && (
          <SelectField
            label="Product Type *"
            value={form.productType}
            choices={productTypes.filter(({ value }) => offersType(value))}
            disabled={!isNew || isVariant || !may('productType')}
            hint={sees('variantOf') && form.variantOf && `Variant of ${form.variantOf}`}
            onChange={value => set('productType', value)}
          />
        )}
      </div>
      {shownSwitches.length > 0 && (
        <div className={styles.switches}>
          {shownSwitches.map(({ field, label, hint }) => (
            <Switch
              key={field}
              checked={form[field]}
              disabled={!may(field)}
              hint={hint}
              onChange={checked => set(field, checked)}
            >
              {label}
            </Switch>
          ))}
        </div>
      )}
    </ComposerSection>
  )
}
