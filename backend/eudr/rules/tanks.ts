// Why a tank or a compartment is refused.
import { intakesStay, tankSettled } from '#eudr/settled'
import { BLENDING, type Fill, TANK_FIELDS } from '#records/blending'
import { isOwnStamp, mayWriteTank } from '#backend/sanxuat/rules/factory-goods'
import { keepsUsedTank } from '#backend/sanxuat/rules/factory-uses'
import type { Ask, Rules } from '#backend/rules/index'
import { holdsAll, insist } from '#backend/rules/refusal'
import { isUnmarked, keepsSettled } from '#backend/rules/settled'
import { sharedWithPartner } from './partner-records'
import { takesFromItsPartner } from './partner-vehicles'
import { isOfItsOwner, poursOnce, takesOnce } from './tank-trucks'

function keepsIntakes({ id, doc, next, earlier, find }: Ask) {
  const [was, is] = [doc, next].map((tank) => tank?.fills as Fill[] | undefined)
  const held = intakesStay(id, was, is, earlier) || intakesStay(id, was, is, find)
  return insist(!held, `Mủ đã vào ${held} đã xuất: đợt nhập này phải giữ lại.`)
}

const keepsTank = holdsAll<Ask>({
  'whoever works on tanks here writes it': mayWriteTank,
  'in his own name': isOwnStamp,
  'there is no bin: once it is deleted its trucks are free': isUnmarked,
  'what batches, sheets or lots are made of stays, and stays at its factory': keepsUsedTank,
  'what lots that have left declare stays': (ask) => keepsSettled(ask, tankSettled),
  'so do the intakes of a compartment that went into them': keepsIntakes,
  "a truck's latex is poured once": poursOnce,
  "a truck's coagulum is put into one compartment": takesOnce,
  "a partner's vehicle, too, into one of that partner": takesFromItsPartner,
  "what the company's teams brought stays the company's": isOfItsOwner,
})

export const rules: Rules = {
  // Partners read what the factory took in from them.
  [BLENDING]: { holds: TANK_FIELDS, ...sharedWithPartner(keepsTank, () => false) },
}
