/*
 * Draws a summary of the product form as it is being filled in: picture, name, SKU, a short list
 * of facts and a stock line. It keeps no state, so each render shows the form as passed in, with
 * placeholder words for blank text. The facts and the stock line appear only if `sees` allows
 * their field; picture, name and SKU are shown without asking.
 */
import { Boxes, Layers, type LucideIcon, Package, Ruler, Tag } from 'lucide-react'
import { ProductThumbnail } from '../product-thumbnail.tsx'
import type { CardProps } from './card-props.ts'
import styles from './product-composer.module.css'
import { combinationCount, type ProductFormState } from './product-form.ts'

const typeText = (form: ProductFormState): string => {
  if (form.productType === 'variable') return `${combinationCount(form)} variants`
  return form.productType === 'variant' ? `Variant of ${form.variantOf ?? ''}` : 'Single product'
}

/** What is being written, as it will look. */
export const ProductPreview = ({
  form,
  picture,
  rights: { sees },
}: Pick<CardProps, 'form' | 'rights'> & { picture: string }) => {
  // The first item of each entry is both the field that `sees` is asked about and the React key,
  // so a field can stand here only once. `||` is used because a blank string must also give way to
  // the placeholder.
  const facts: readonly (readonly [keyof ProductFormState, LucideIcon, string])[] = [
    ['itemGroup', Layers, form.itemGroup || 'No category'],
    ['stockUom', Ruler, form.stockUom || 'No unit selected'],
    ['brand', Tag, form.brand || 'No brand'],
    ['productType', Package, typeText(form)],
  ]
  return (
    <section aria-label="Product preview" className={styles.preview}>
      <div className={styles.picture}>
        <ProductThumbnail image={picture} size={40} />
      </div>
      <div className={styles.what}>
        <p>Product preview</p>
        <h3>{form.itemName || 'New product'}</h3>
        <p>{(form.sku ?? form.itemCode) || 'SKU not entered'}</p>
      </div>
      <ul>
        {facts
          .filter(([field]) => sees(field))
          .map(([field, Icon, text]) => (
            <li key={field}>
              <Icon />
              <span>{text}</span>
            </li>
          ))}
      </ul>
      {sees('maintainStock') && (
        <p className={styles.tracked}>
          <Boxes /> {form.maintainStock ? 'Inventory tracked in Orvanta' : 'Non-stock product'}
        </p>
      )}
    </section>
  )
}
