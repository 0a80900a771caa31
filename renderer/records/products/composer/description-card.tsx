import { ComposerSection, TextArea } from '../../../kit/index.ts'
import type { CardProps } from './card-props.ts'

export const DescriptionCard = ({ form, rights: { may }, set }: CardProps) => (
  <ComposerSection title="Product description" text="Shown to staff and carried into Orvanta documents.">
    <TextArea
      label="Description"
      rows={5}
      maxLength={2000}
      placeholder="Describe the product, size, packaging or important details"
      disabled={!may('description')}
      value={form.description ?? ''}
      onChange={({ target }) => set('description', target.value)}
    />
  </ComposerSection>
)
