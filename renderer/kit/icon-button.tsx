import { type IconButtonProps, PlainIconButton } from './button.tsx'
import { Tooltip } from './tooltip.tsx'

/** `tooltip` says more than the name, or why the button is off. */
export const IconButton = ({ tooltip, ...props }: IconButtonProps & { tooltip?: string }) => (
  <Tooltip text={tooltip ?? props.label}>
    <PlainIconButton title={undefined} {...props} />
  </Tooltip>
)
