import type { ProductComposerOptions } from '../product-record.ts'
import type { EditorRights, ProductField, ProductFormState } from './product-form.ts'

/** What every section of the editor gets. */
export interface CardProps {
  form: ProductFormState
  options: ProductComposerOptions
  rights: EditorRights
  /** Does nothing to a field that may not be written. */
  set: <Field extends ProductField>(field: Field, value: ProductFormState[Field]) => void
}
