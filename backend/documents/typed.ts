// Documents as access rules read them: typed by the name of their collection, as `records/collections` has it.
import type { Data } from '#backend/contract'
import type { Collections } from '#records/collections'
import type { Condition } from './admin'

/** Older records lack newer members; what no type names is unknown. */
type Row<Name extends string> = (Name extends keyof Collections ? Collections[Name] : unknown) & Data
type At<Path extends string> = Path extends `${string}/${string}/${string}`
  ? Data
  : Path extends `${infer Name}/${string}`
    ? Row<Name>
    : Data

/** A document by its path: `get(`${CONTAINERS}/${id}`)`. */
export type Get = <Path extends string>(path: Path) => At<Path> | null
/** The documents of a collection that hold this. */
export type Find = <Name extends string>(collection: Name, ...where: Condition) => (Row<Name> & { id: string })[]
