/** How long a question must stand in view before it can be allowed: nobody has read it sooner. */
export const READING_MS = 1_000
