// What the form of a mailbox starts from, and what it sends.

import {
  isVynAiHostname,
  type VynAiConnection,
  type VynAiConnectionFailureCode,
  type VynAiMailSection,
  type VynAiMailSecurity,
} from '../../../shared/assistant/index.ts'

export interface ServerFields {
  host: string
  port: string
  security: VynAiMailSecurity
}

/** As typed. */
export interface EmailAccountFormState {
  account_email: string
  display_name: string
  imap: ServerFields
  smtp: ServerFields
  /** The user name at both servers, unless the outgoing one has its own. */
  username: string
  password: string
  separateSmtpLogin: boolean
  smtpUsername: string
  smtpPassword: string
}

export const securityLabels: Readonly<Record<VynAiMailSecurity, string>> = {
  ssl: 'SSL/TLS',
  starttls: 'STARTTLS',
  none: 'None',
}

const defaultPorts: Readonly<Record<VynAiMailSection, Readonly<Record<VynAiMailSecurity, string>>>> = {
  imap: { ssl: '993', starttls: '143', none: '143' },
  smtp: { ssl: '465', starttls: '587', none: '25' },
}

/** Saved passwords never come to the screens. */
export const initialState = (connection?: VynAiConnection): EmailAccountFormState => {
  const { account_email = '', display_name = '', imap, smtp } = connection ?? {}
  const fieldsOf = (server: VynAiConnection['imap']): ServerFields => ({
    host: server?.host ?? '',
    port: server ? `${server.port}` : '',
    security: server?.security ?? 'ssl',
  })
  return {
    account_email,
    display_name,
    imap: fieldsOf(imap),
    smtp: fieldsOf(smtp),
    username: imap?.username ?? account_email,
    password: '',
    separateSmtpLogin: smtp?.username !== undefined && smtp.username !== imap?.username,
    smtpUsername: smtp?.username ?? '',
    smtpPassword: '',
  }
}

/** An empty password is left out of a change: the saved one stays. */
export const toInput = (form: EmailAccountFormState, editing: boolean) => {
  const { account_email, display_name, separateSmtpLogin } = form
  const server = (fields: ServerFields, username: string, password: string) => ({
    ...fields,
    username,
    ...((password !== '' || !editing) && { password }),
  })
  const username = form.username || account_email.trim()
  return {
    account_email,
    display_name,
    imap: server(form.imap, username, form.password),
    smtp: separateSmtpLogin
      ? server(form.smtp, form.smtpUsername, form.smtpPassword)
      : server(form.smtp, username, form.password),
  }
}

/** The port follows, unless the user has chosen another one. */
export const withSecurity = (
  section: VynAiMailSection,
  server: ServerFields,
  security: VynAiMailSecurity,
): ServerFields => {
  const ports = defaultPorts[section]
  const isUntouched = server.port === '' || server.port === ports[server.security]
  return { ...server, security, port: isUntouched ? ports[security] : server.port }
}

/** Empty as long as servers can't be suggested for it. */
export const vynAiEmailDomain = (address: string): string => {
  const at = address.lastIndexOf('@')
  const domain =
    at > 0
      ? address
          .slice(at + 1)
          .trim()
          .toLowerCase()
      : ''
  return isVynAiHostname(domain) && domain.includes('.') ? domain : ''
}

export const vynAiConnectionFailureSection = (code: VynAiConnectionFailureCode): VynAiMailSection =>
  code.startsWith('SMTP') ? 'smtp' : 'imap'
