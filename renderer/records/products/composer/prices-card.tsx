import { Plus, Trash2 } from 'lucide-react'
import { Button, ComposerSection, IconButton, NumberField, SelectField } from '../../../kit/index.ts'
import type { CardProps } from './card-props.ts'
import styles from './product-composer.module.css'
import type { UnitRow } from './product-form.ts'

export const PricesCard = (props: CardProps & { currency: string }) => {
  const { form, options, rights, set, currency } = props
  const isVariable = form.productType === 'variable'
  const prices = [
    { field: 'sellingPrice', label: 'Selling Price', name: 'Selling price', list: options.sellingPriceList },
    { field: 'buyingPrice', label: 'Purchase Price', name: 'Buying price', list: options.buyingPriceList },
  ] as const
  const shown = isVariable ? [] : prices.filter(({ field }) => rights.sees(field))
  return (
    <ComposerSection
      title={isVariable ? 'Product units' : 'Product prices'}
      text={
        isVariable
          ? 'Configure packs, cartons or other units for this variable product.'
          : 'Prices are saved to the configured buying and selling price lists.'
      }
      flush
    >
      {shown.length > 0 && (
        <div className={styles.prices}>
          {shown.map(({ field, label, name, list }) => (
            <NumberField
              key={field}
              label={label}
              aria-label={name}
              name={field}
              before={currency}
              min={0}
              disabled={!rights.may(field)}
              hint={[list, `per ${form.stockUom || 'unit'}`].filter(Boolean).join(' · ')}
              value={form[field]}
              onChange={value => set(field, value)}
            />
          ))}
        </div>
      )}
      {rights.sees('units') && <AdditionalUnits {...props} />}
    </ComposerSection>
  )
}

const AdditionalUnits = ({ form: { units, stockUom }, options, rights, set }: CardProps) => {
  const writable = rights.may('units')
  const offered = options.uoms.filter(uom => uom !== stockUom)
  const change = (key: string, fields: Partial<UnitRow>) =>
    set(
      'units',
      units.map(unit => (unit.clientKey === key ? { ...unit, ...fields } : unit)),
    )
  const add = () => {
    const uom = offered.find(name => !units.some(unit => unit.uom === name)) ?? ''
    set('units', [...units, { clientKey: crypto.randomUUID(), uom, conversionFactor: 1 }])
  }
  return (
    <>
      <div className={styles.subheading}>
        <div>
          <h4>Additional units</h4>
          <p>Sell or buy the product in packs, cartons or other units.</p>
        </div>
        {writable && (
          <Button icon={Plus} onClick={add}>
            Add unit
          </Button>
        )}
      </div>
      {units.length > 0 && (
        <table className={styles.table} aria-label="Additional units">
          <thead>
            <tr>
              <th>Unit</th>
              <th className={styles.conversion}>Base-unit conversion</th>
              {writable && <th className={styles.remove} aria-label="Remove" />}
            </tr>
          </thead>
          <tbody>
            {units.map(({ clientKey, uom, conversionFactor }, place) => (
              <tr key={clientKey}>
                <td>
                  <SelectField
                    label={`Additional unit ${place + 1}`}
                    quietLabel
                    value={uom}
                    choices={[
                      { value: '', label: 'Select unit' },
                      ...offered.map(name => ({ value: name, label: name })),
                    ]}
                    disabled={!writable}
                    onChange={chosen => change(clientKey, { uom: chosen })}
                  />
                </td>
                <td>
                  <NumberField
                    label={`${uom || `Unit ${place + 1}`} conversion`}
                    name={clientKey}
                    quietLabel
                    min={0.0001}
                    disabled={!writable}
                    value={conversionFactor}
                    onChange={value => change(clientKey, { conversionFactor: value })}
                  />
                </td>
                {writable && (
                  <td>
                    <IconButton
                      label={`Remove unit ${place + 1}`}
                      icon={Trash2}
                      onClick={() =>
                        set(
                          'units',
                          units.filter(unit => unit.clientKey !== clientKey),
                        )
                      }
                    />
                  </td>
                )}
              </tr>
            ))}
          </tbody>
        </table>
      )}
    </>
  )
}
