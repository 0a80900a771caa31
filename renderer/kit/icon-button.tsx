import { type IconButtonProps, PlainIconButton } from './button.tsx'
import { Tooltip } from './tooltip.tsx'

export const IconButton = (props: IconButtonProps) => (
  <Tooltip text={props.label}>
    <PlainIconButton title={undefined} {...props} />
  </Tooltip>
)
