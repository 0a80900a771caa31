/*
 * Both links go to fixed routes through the shell's Link. The first shows nothing but an icon, so
 * aria-label has to give it a name.
 */
import { Plug, Workflow } from 'lucide-react'
import { classes } from '../../kit/index.ts'
import { Link } from '../../shell/index.ts'
import choice from '../choices/choice-menu.module.css'
import styles from './chat-header.module.css'

export const ConnectionsLink = () => (
  <Link
    to="/settings/connections"
    aria-label="Connections"
    title="Connections: email accounts and other tools Vyn AI can use for you"
    className={styles.link}
  >
    <Plug />
  </Link>
)

/**
 * The choice classes sit on the word alone, so they do not touch the icon.
 */
export const AutomationsLink = () => (
  <Link
    to="/vyn-ai/customizations"
    aria-label="Review Vyn AI automations"
    title="Review Vyn AI automations"
    className={styles.link}
  >
    <Workflow />
    <span className={classes(choice.shown, choice.collapses)}>Automations</span>
  </Link>
)
