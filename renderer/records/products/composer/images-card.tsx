import type { ProductMediaSelection } from '../../../../shared/chosen-files.ts'
import { desktopBridge } from '../../../desktop-bridge.ts'
import { Button, ComposerSection, Notice, useOneRun } from '../../../kit/index.ts'
import { ProductThumbnail } from '../product-thumbnail.tsx'
import type { CardProps } from './card-props.ts'
import styles from './product-composer.module.css'

export const ImagesCard = ({
  picture,
  chosen,
  rights: { isNew, may, canUploadImage, canRemoveImage },
  onChoose,
  onRemove,
}: Pick<CardProps, 'rights'> & {
  /** The address of what the product would show; empty for nothing. */
  picture: string
  /** The picture was chosen here and isn't stored yet. */
  chosen: boolean
  onChoose: (image: ProductMediaSelection) => void
  onRemove: (removesStored: boolean) => void
}) => {
  const { running, failure, run } = useOneRun('The selected file could not be opened')
  const mayUpload = may('imageUpload') && canUploadImage
  const removesStored = !isNew && may('removeImage') && canRemoveImage
  const choose = () =>
    void run(async () => {
      if (!mayUpload) throw new Error('Your account cannot upload product images.')
      const image = await desktopBridge().app.selectProductMedia()
      if (image) onChoose(image)
    })

  return (
    <ComposerSection title="Product image" text="Add the square product image used across Orvanta.">
      {failure && <Notice tone="danger">{failure}</Notice>}
      <div className={styles.image}>
        <div className={styles.picture}>
          {picture ? (
            <ProductThumbnail image={picture} alt="Product preview" size={28} />
          ) : (
            <span>No image selected</span>
          )}
        </div>
        <div>
          <h4>Product Image</h4>
          <p>JPEG, PNG, GIF or WebP · maximum 5 MB · 1:1 recommended</p>
          <div className={styles.buttons}>
            {mayUpload && (
              <Button loading={running} onClick={choose}>
                Select Product Image
              </Button>
            )}
            {picture && (chosen || removesStored) && (
              <Button disabled={running} onClick={() => onRemove(removesStored)}>
                Remove
              </Button>
            )}
          </div>
        </div>
      </div>
    </ComposerSection>
  )
}
