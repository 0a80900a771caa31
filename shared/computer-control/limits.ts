// How much the assistant may ask of this computer, and for how long. Lengths count UTF-16 units.

/** Actions that one claim takes from the service's queue. */
export const COMPUTER_CONTROL_MAX_CLAIM = 5
export const COMPUTER_CONTROL_MAX_ACTIONS_PER_TURN = 40
/** What begins a turn is the service's word. This many actions in this time are more than any honest turns need. */
export const COMPUTER_CONTROL_MAX_RECENT_ACTIONS = 240
export const COMPUTER_CONTROL_RECENT_MS = 10 * 60_000
export const COMPUTER_CONTROL_MAX_ALLOWED_APPS = 50
export const COMPUTER_CONTROL_MAX_SCREEN_TEXT = 20_000
export const COMPUTER_CONTROL_MAX_SUMMARY = 300
/** Both an action and the question before it end after this time. */
export const COMPUTER_CONTROL_ACTION_TIMEOUT_MS = 60_000
export const COMPUTER_CONTROL_DEVICE_HEARTBEAT_MS = 60_000

/** The fullest window seen had 225 elements, 16 deep. */
export const HELPER_MAX_ELEMENTS = 500
export const HELPER_MAX_DEPTH = 40
export const HELPER_MAX_OUTPUT_BYTES = 4 * 1024 * 1024
