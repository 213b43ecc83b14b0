// Is a unit's code that of a factory?
import { factories } from '#records/factories'

export const isFactory = (code: string) => Object.hasOwn(factories, code)
