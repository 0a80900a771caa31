// How long people take to read and to click, for questions that allow something.

/** How long a question must stand in view before it can be allowed: nobody has read it sooner. */
export const READING_MS = 1_000

/** When its buttons can be pressed: the application counts for itself, from the moment at which it hears of a press. */
export const PRESSABLE_AFTER_MS = READING_MS + 100

/** Whoever has just clicked may click there once more: for so long nothing that allows something comes up in that place. */
export const CLICKED_AGAIN_MS = 10_000
