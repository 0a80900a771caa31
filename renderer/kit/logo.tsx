import mark from '../assets/mark.svg'
import wordmark from '../assets/wordmark.svg'
import wordmarkInverse from '../assets/wordmark-white.svg'

/** The product's logo: the mark alone where there is little room, white on dark grounds. */
export const Logo = ({ compact = false, inverse = false }: { compact?: boolean; inverse?: boolean }) =>
  compact ? (
    <img src={mark} alt="Orvanta" width={37} height={37} />
  ) : (
    <img src={inverse ? wordmarkInverse : wordmark} alt="Orvanta" width={154} height={40} />
  )
