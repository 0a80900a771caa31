/**
 * Draws a decorative G as one stroke in the surrounding text color, hidden from screen readers.
 */
export const GoogleIcon = () => (
  <svg
    width="16"
    height="16"
    viewBox="0 0 16 16"
    fill="none"
    stroke="currentColor"
    strokeWidth="1.75"
    aria-hidden="true"
  >
    <path d="M12.9 4.4A5.75 5.75 0 1 0 13.75 8H8.2" strokeLinecap="round" strokeLinejoin="round" />
  </svg>
)
