/*
 * Draws the levels of both sides as an SVG that is redrawn whenever the hook hands over new
 * activity. The louder side drives the glow in the middle, and `mode` decides whether rings or
 * bars are drawn over it from the same activity. All shapes share one centre in a 240 by 240 box,
 * so their radii are in units of that box and scale with it.
 */
import { Sparkles } from 'lucide-react'
import { useId } from 'react'
import type { AudioActivity, VoiceActivity } from '../../../audio/index.ts'
import { useVoiceActivity } from './use-voice-activity.ts'
import styles from './voice-visualizer.module.css'

const CENTRE = 120
const BARS = 48
const bands = ['low', 'mid', 'high'] as const

/**
 * `side` only picks the class; whatever else is given goes to the circle as it is.
 */
const Ring = ({ side, ...ring }: { side: 'input' | 'output'; r: number; strokeWidth: number; opacity: number }) => (
  <circle cx={CENTRE} cy={CENTRE} fill="none" className={styles[side]} {...ring} />
)

/**
 * In silence the rings rest at radii 61, 70, 79 and 89. The inner one of each side follows the low
 * band, the outer one the high band: an `output.low` of 0.5 widens 79 to 86.5.
 */
const Pulses = ({ input, output }: VoiceActivity) => (
  <>
    <Ring
      side="output"
      r={79 + output.low * 15}
      strokeWidth={1.4 + output.mid * 3}
      opacity={0.2 + output.level * 0.6}
    />
    <Ring
      side="output"
      r={89 + output.high * 16}
      strokeWidth={1 + output.high * 2}
      opacity={0.12 + output.level * 0.45}
    />
    <Ring side="input" r={61 + input.low * 13} strokeWidth={2 + input.mid * 3} opacity={0.3 + input.level * 0.6} />
    <Ring side="input" r={70 + input.high * 17} strokeWidth={1 + input.high * 2} opacity={0.12 + input.level * 0.45} />
  </>
)

/** The assistant fills the right half, the user the left one. */
const Spectrum = (activity: VoiceActivity) =>
  Array.from({ length: BARS }, (_, bar) => {
    // Bars 0 to 23 run clockwise from the top down the right side, 24 to 47 from the bottom up the
    // left.
    const side = bar < BARS / 2 ? 'output' : 'input'
    const sound: AudioActivity = activity[side]
    const angle = (bar * 2 * Math.PI) / BARS
    // Neighbours take low, mid and high in turn. Each line starts at 76, so silence still leaves a
    // stub of 4 units, and a level of 1 reaches 104.
    const end = 80 + sound[bands[bar % 3] ?? 'low'] * 24
    // SVG counts y downwards, hence the minus: bar 0 points up, and bar 12, at a quarter turn,
    // points right.
    const [x, y] = [Math.sin(angle), -Math.cos(angle)]
    return (
      <line
        // biome-ignore lint/suspicious/noArrayIndexKey: a bar is its place
        key={bar}
        x1={CENTRE + 76 * x}
        y1={CENTRE + 76 * y}
        x2={CENTRE + end * x}
        y2={CENTRE + end * y}
        strokeWidth={3}
        strokeLinecap="round"
        opacity={0.25 + sound.level * 0.7}
        className={styles[side]}
      />
    )
  })

/** Who is heard, and how loud: the user in blue, the assistant in green. */
export const VynAiVoiceVisualizer = ({
  readActivity,
  active,
  mode,
}: {
  /**
   * Keep it stable between renders, or the sampling starts over.
   */
  readActivity: () => VoiceActivity
  active: boolean
  mode: 'pulses' | 'spectrum'
}) => {
  const activity = useVoiceActivity(readActivity, active)
  // `url(#…)` is looked up in the whole document, so two drawings with the same id would share one
  // gradient.
  const glow = useId()
  const energy = Math.max(activity.input.level, activity.output.level)
  return (
    <div className={styles.drawing} aria-hidden="true">
      <svg viewBox="0 0 240 240" role="presentation">
        <defs>
          <radialGradient id={glow}>
            <stop offset="0%" stopOpacity={0.85} className={styles.glow} />
            <stop offset="100%" stopOpacity={0} className={styles.glow} />
          </radialGradient>
        </defs>
        <circle cx={CENTRE} cy={CENTRE} r={94 + energy * 16} opacity={0.45 + energy * 0.4} fill={`url(#${glow})`} />
        <circle cx={CENTRE} cy={CENTRE} r={100} fill="none" stroke="currentColor" opacity={0.08} />
        {mode === 'spectrum' ? <Spectrum {...activity} /> : <Pulses {...activity} />}
      </svg>
      <span className={styles.mark}>
        <Sparkles />
      </span>
    </div>
  )
}
