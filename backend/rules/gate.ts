// Before any rule is asked: does the caller work here? Whoever has left, or never did, reaches only what a rule opens to
// `outsiders`. One gate for documents, stored files and live values.
import { isDriver } from '#backend/danduong/rules/drivers'
import { roleOf } from '#records/personnel'
import { isPartner, isStation, type Known, staff } from './people'

/**
 * Somebody of the company or of a partner, a driver or a station's program: they store as much as their work brings. Anybody
 * else may have made the account a moment ago.
 */
export const isKnown = (ask: Known) => !!staff(ask) || isPartner(ask) || isStation(ask) || isDriver(ask)

type Way<Asked> = { on(ask: Asked): boolean }['on']
interface Gated<Asked> {
  read: Way<Asked>
  write: Way<Asked>
  outsiders?: Way<Asked> | { read?: Way<Asked>; write?: Way<Asked> }
  auditorsToo?: boolean
}

export function gated<Asked extends Known, Rule extends Gated<Asked>>(rules: Record<string, Rule>) {
  const gate = (rule: Rule, way: 'read' | 'write') => (ask: Asked) => {
    const { outsiders, auditorsToo } = rule
    const person = staff(ask)
    if (person) return (way === 'read' || !!auditorsToo || roleOf(person) !== 'auditor') && rule[way](ask)
    return typeof outsiders === 'function' ? outsiders(ask) && rule[way](ask) : !!outsiders?.[way]?.(ask)
  }
  const closed = (rule: Rule): Rule => ({ ...rule, read: gate(rule, 'read'), write: gate(rule, 'write') })
  return Object.fromEntries(Object.entries(rules).map(([name, rule]) => [name, closed(rule)]))
}
