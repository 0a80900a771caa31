import { Tooltip as Base } from '@base-ui/react/tooltip'
import type { ReactElement, ReactNode } from 'react'
import styles from './tooltip.module.css'

/** Names what an icon or a cut text means. It never holds anything that can't be learned otherwise. */
export const Tooltip = ({
  text,
  side = 'bottom',
  disabled = false,
  children,
}: {
  text: ReactNode
  side?: 'top' | 'bottom' | 'left' | 'right'
  disabled?: boolean
  children: ReactElement
}) => (
  // An Escape that finds a tooltip open is meant for the layer below it as well.
  <Base.Root disabled={disabled} onOpenChange={(_, event) => event.allowPropagation()}>
    <Base.Trigger render={children} />
    <Base.Portal>
      <Base.Positioner side={side} sideOffset={6} collisionPadding={8} className={styles.place}>
        <Base.Popup className={styles.tooltip}>{text}</Base.Popup>
      </Base.Positioner>
    </Base.Portal>
  </Base.Root>
)

/** Once one tooltip of the group has been seen, the others show at once. */
export const TooltipGroup = ({ children }: { children: ReactNode }) => (
  <Base.Provider delay={500}>{children}</Base.Provider>
)
