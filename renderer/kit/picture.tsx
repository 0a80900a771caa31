import { type ReactNode, useState } from 'react'

/** A picture, or what stands for it where there is none or it can't be loaded. It fills the place it stands in. */
export const Picture = ({
  address,
  alt = '',
  children,
}: {
  address: string
  /** Only where the picture itself is what it's about. */
  alt?: string
  children: ReactNode
}) => {
  const [failed, setFailed] = useState('')
  return address && address !== failed ? <img src={address} alt={alt} onError={() => setFailed(address)} /> : children
}
