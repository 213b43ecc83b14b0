// What the company may want to change of the factories' reception.
import { COAGULUM_FACTORY } from '#records/factories'

/** Storage compartments for scrap latex, by factory. Their records lie under the name alone: no two factories share one. */
export const scrapCompartments: Record<string, readonly string[]> = {
  [COAGULUM_FACTORY]: ['1', '2', '3', '4', '5', '6', '7', '8', '9', '10', '11', '12'],
}
