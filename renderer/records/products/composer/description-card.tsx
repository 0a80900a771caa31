/*
 * Lets a product's description be typed or taken over from a suggestion; both ways end in the same
 * `set('description', …)`.
 */
import { compact } from '../../../../shared/plain-checks.ts'
import { productFields } from '../../../../shared/requests/products.ts'
import { ComposerSection, TextArea } from '../../../kit/index.ts'
import type { CardProps } from './card-props.ts'
import { DescriptionSuggestion } from './description-suggestion.tsx'

/**
 * Facts the user may not see are passed as undefined, but the name as an empty string, which keeps
 * a suggestion from being asked for. `sku` gives way to the item code only when null or undefined,
 * not when empty. `saving` puts the suggestion away and leaves the text area as it is.
 */
export const DescriptionCard = ({ form, rights: { sees, may }, set, saving }: CardProps & { saving: boolean }) => (
  <ComposerSection title="Product description" text="Shown to staff and carried into Orvanta documents.">
    <TextArea
      label="Description"
      rows={5}
      limits={productFields.description}
      placeholder="Describe the product, size, packaging or important details"
      disabled={!may('description')}
      value={form.description ?? ''}
      onChange={({ target }) => set('description', target.value)}
    />
    <DescriptionSuggestion
      writable={may('description') && !saving}
      facts={compact({
        name: sees('itemName') ? form.itemName : '',
        sku: sees('itemCode') ? (form.sku ?? form.itemCode) : undefined,
        category: sees('itemGroup') ? form.itemGroup : undefined,
        unit: sees('stockUom') ? form.stockUom : undefined,
        description: form.description ?? '',
      })}
      onApply={description => set('description', description)}
    />
  </ComposerSection>
)
