// Each compartment's balance, which the factory page writes into its card.
import { modules } from '#utils/modules'

let asked = false
export function askBalances() {
  if (asked || !modules.onEudrBinsRendered) return
  asked = true
  requestAnimationFrame(async () => {
    asked = false
    try {
      await modules.onEudrBinsRendered?.()
    } catch (error) {
      console.warn('[Blending] cân đối ngăn:', (error as Error).message)
    }
  })
}
