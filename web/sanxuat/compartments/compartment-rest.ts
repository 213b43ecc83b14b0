// What is left of a storage compartment, on the cards of its campaigns.
import { html, nothing } from 'lit-html'
import { redraw } from '#components/screens'
import { balanceByCompartment, loadCompartmentBalances } from './compartment-balance'
import { publish } from '#utils/modules'
import { showNumber } from '#utils/numbers'

const kg = (weight: number) => showNumber(weight, 0)

/** Empty until the balances were read. */
export function balanceLine(compartment: string) {
  const balance = balanceByCompartment()[compartment]
  if (!balance) return nothing
  const { B, D } = balance
  return html`⚖️ Ngăn: đã ra lô <b class="text-success">${kg(B)} kg</b> · còn
    <b style="color:var(${D < 0 ? '--k-bad' : '--k-c3'})">~${kg(D)} kg khô</b>${D < 0 ? ' ⚠ vượt quy khô' : ''}`
}

/** A failure leaves what was known before. */
export async function openBalances() {
  try {
    await loadCompartmentBalances()
  } catch (error) {
    console.warn('[compartments]', (error as Error).message)
  }
  redraw()
}

publish({ _mtFillBalances: openBalances })
