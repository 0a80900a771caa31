import { Package } from 'lucide-react'
import { Picture } from '../../kit/index.ts'
import { avatarUrl, useAppStore } from '../../shell/index.ts'

/** A product's picture, or an icon in its place. */
export const ProductThumbnail = ({ image, alt, size }: { image: string | undefined; alt?: string; size?: number }) => {
  const siteUrl = useAppStore(state => state.session?.siteUrl)
  return (
    <Picture address={avatarUrl(image, siteUrl)} alt={alt}>
      <Package size={size} />
    </Picture>
  )
}
