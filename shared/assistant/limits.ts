// What the assistant service takes and gives at most. Lengths count UTF-16 units.

export const MAX_ATTACHMENT_BYTES = 25 * 1024 * 1024
export const MAX_VYN_AI_JSON_RESPONSE_BYTES = 64 * 1024 * 1024
export const MAX_VYN_AI_JSON_REQUEST_BYTES = 1024 * 1024

export const MAX_CHAT_HISTORY_RESPONSE = 200
export const MAX_TRANSCRIPT_MESSAGES = 100
export const MAX_PROJECTS = 200
export const MAX_PROJECT_FILES = 20
export const MAX_JOBS = 200
export const MAX_CUSTOMIZATIONS = 100
export const MAX_AUTOMATION_EXECUTIONS = 100
export const MAX_VYN_AI_CONNECTIONS = 100
export const MAX_VYN_AI_CONNECTION_PROVIDERS = 50

export const MAX_CHAT_TITLE_LENGTH = 120
export const MAX_PROJECT_NAME_LENGTH = 120
export const MAX_PROJECT_DESCRIPTION_LENGTH = 2_000
export const MAX_PROJECT_INSTRUCTIONS_LENGTH = 8_000

/** Of a decision on an automation. */
export const MAX_REASON_LENGTH = 2_000

export const MAX_MESSAGE_LENGTH = 8_000
/** Files and folders that one message may refer to. */
export const VYN_AI_MAX_REFERENCES = 20
/** Files that one message may carry. */
export const MAX_MESSAGE_ATTACHMENTS = 3

/** Also of account names and of user names at mail servers. */
export const MAX_VYN_AI_EMAIL_LENGTH = 254
export const MAX_VYN_AI_HOSTNAME_LENGTH = 253
export const MAX_VYN_AI_MAIL_PASSWORD_LENGTH = 1_024
export const MAX_VYN_AI_DISPLAY_NAME_LENGTH = 120
