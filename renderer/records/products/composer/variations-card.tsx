/*
 * Lets the user choose which attributes a variable product varies by, and which values of each.
 * The choice lives in the form's `variantAttributes`; ticking a box builds a new array and hands
 * it to `set`, and the count and the validity notice follow from the form on the next render.
 * Attributes that existing variants were made from are locked. Below the choice stands a table of
 * the variants, or a note that saving will generate them.
 */
import { Badge, CheckBox, ComposerSection, Notice } from '../../../kit/index.ts'
import type { ProductVariant } from '../product-record.ts'
import type { CardProps } from './card-props.ts'
import styles from './product-composer.module.css'
import { areVariationsValid, combinationCount } from './product-form.ts'

export const VariationsCard = ({
  form,
  options,
  rights: { isNew, sees, may },
  set,
  storedAttributes,
}: CardProps & {
  /** Those that the existing variants were made from. */
  storedAttributes: readonly string[]
}) => {
  const { variantAttributes: chosen, variants = [] } = form
  // This right disables the boxes but does not hide them, so a role without it can still read the
  // choice.
  const writable = may('variantAttributes')
  const count = combinationCount(form)
  // A new product locks nothing, as no variants have been made from its attributes yet.
  const hasVariants = !isNew && variants.length > 0

  // A newly ticked attribute starts without values, which must then be picked one by one.
  // Unticking drops the whole entry with its values, so ticking it again starts from nothing.
  const tick = (name: string, ticked: boolean) =>
    set(
      'variantAttributes',
      ticked ? [...chosen, { attribute: name, values: [] }] : chosen.filter(({ attribute }) => attribute !== name),
    )
  // Only the entry with this name is rebuilt; the others keep their place and identity. Ticking
  // appends, so values stand in the order they were ticked: Red, then Blue, gives Red, Blue.
  const tickValue = (name: string, value: string, ticked: boolean) =>
    set(
      'variantAttributes',
      chosen.map(one =>
        one.attribute === name
          ? { ...one, values: ticked ? [...one.values, value] : one.values.filter(other => other !== value) }
          : one,
      ),
    )

  return (
    <ComposerSection
      title="Variations"
      text="Select item attributes and the combinations Orvanta should create."
      end={
        <strong>
          {count} {count === 1 ? 'variant' : 'variants'}
        </strong>
      }
      flush
    >
      {!(writable && options.canCreateVariants) && (
        <p className={styles.note}>Your role cannot change Item variants.</p>
      )}
      {options.attributes.map(({ name, numeric, values }) => {
        // Undefined means the attribute is not in use; its value boxes are then left out, so
        // `tickValue` is called only for an attribute already in the array.
        const selected = chosen.find(({ attribute }) => attribute === name)
        // Locks only attributes that existing variants carry. If those were made from Colour
        // alone, Colour and its values are fixed, while Size can still be ticked.
        const locked = hasVariants && storedAttributes.includes(name)
        return (
          <div key={name} className={styles.attribute}>
            <CheckBox
              checked={selected !== undefined}
              disabled={!writable || numeric || locked}
              onChange={ticked => tick(name, ticked)}
            >
              <span className={styles.quiet}>Use</span> <strong>{name}</strong>{' '}
              <span className={styles.quiet}>variations</span>
            </CheckBox>
            <small>{numeric ? 'Configure numeric ranges in Orvanta' : `${values.length} values available`}</small>
            {selected && (
              <div className={styles.values}>
                {values.map(value => (
                  <CheckBox
                    key={value}
                    checked={selected.values.includes(value)}
                    disabled={!writable || locked}
                    onChange={ticked => tickValue(name, value, ticked)}
                  >
                    <span className={styles.quiet}>{name}</span> {value}
                  </CheckBox>
                ))}
              </div>
            )}
          </div>
        )
      })}
      {!areVariationsValid(form) && (
        <div className={styles.inset}>
          <Notice tone="danger">
            Select at least one value for every variation attribute. A maximum of 100 combinations can be created at
            once.
          </Notice>
        </div>
      )}
      {sees('variants') &&
        (variants.length > 0 ? (
          <VariantTable variants={variants} />
        ) : (
          <p className={styles.note}>Variants will be generated in Orvanta when this product is saved.</p>
        ))}
    </ComposerSection>
  )
}

/**
 * Keyed by item code, so each variant needs its own. The attributes of a variant share one cell,
 * for example `Colour: Red · Size: L`.
 */
const VariantTable = ({ variants }: { variants: readonly ProductVariant[] }) => (
  <table className={styles.table} aria-label="Variants">
    <thead>
      <tr>
        <th>SKU</th>
        <th>Name</th>
        <th>Attributes</th>
        <th>Status</th>
      </tr>
    </thead>
    <tbody>
      {variants.map(({ itemCode, itemName, attributes, disabled }) => (
        <tr key={itemCode}>
          <td>{itemCode}</td>
          <td>{itemName}</td>
          <td>{attributes.map(({ attribute, value }) => `${attribute}: ${value}`).join(' · ')}</td>
          <td>
            <Badge tone={disabled ? 'neutral' : 'success'}>{disabled ? 'Disabled' : 'Active'}</Badge>
          </td>
        </tr>
      ))}
    </tbody>
  </table>
)
