// `npm run kinds` reads of which kind each member of a stored record is, as the types in `records/collections` have it,
// and writes it into `backend/rules/kinds.json` for the server.
import { writeFileSync } from 'node:fs'
import { isInterfaceDeclaration } from 'typescript/ast/is'
import { API, type Type, TypeFlags, type TypeReference } from 'typescript/sync'
import type { Kind } from '#backend/rules/kinds'

const HOME = `${import.meta.dirname}/..`
const TYPES = `${HOME}/web/records/collections.ts`
export const KINDS = `${HOME}/backend/rules/kinds.json`

interface Parts {
  is?: string
  list?: Kind
  map?: Record<string, Kind>
  each?: Kind
  of?: string[]
}
/**
 * Gives a plain string the object form, so that `either` can merge two kinds part by part.
 */
const partsOf = (kind: Kind): Parts => (typeof kind === 'string' ? { is: kind } : kind)

/**
 * Merges two kinds into one that admits both. 'any' swallows the other; a missing first is the
 * empty start of a reduce, or a part that only the second has.
 */
function either(first: Kind | undefined, second: Kind): Kind {
  if (first === undefined || second === 'any') return second
  if (first === 'any') return first
  const [a, b] = [partsOf(first), partsOf(second)]
  // Sorted and without repeats, so the order of a union's members never shows: 'number' with
  // 'none' gives 'none|number' either way.
  const is = [...new Set([a.is, b.is].flatMap((one) => one?.split('|') ?? []))].sort().join('|')
  const map = { ...a.map }
  for (const [name, kind] of Object.entries(b.map ?? {})) map[name] = either(map[name], kind)
  const list = b.list ? either(a.list, b.list) : a.list
  const each = b.each ? either(a.each, b.each) : a.each
  // Text without a word list may be any text, and then the other side's known words no longer
  // bound it: {is: 'text', of: ['a']} with 'text' falls back to 'text', while with 'none' it keeps
  // its words.
  const isOpen = (one: Parts) => !one.of && !!one.is?.split('|').includes('text')
  const of = isOpen(a) || isOpen(b) ? [] : [...new Set([...(a.of ?? []), ...(b.of ?? [])])].sort()
  if (!a.map && !b.map && !list && !each && !of.length) return is
  return {
    ...(is && { is }),
    ...(of.length && { of }),
    ...(list && { list }),
    ...((a.map || b.map) && { map }),
    ...(each && { each }),
  }
}

/** Whose words come from lists and buttons alone. Elsewhere people type some of them, or take them over from workbooks. */
const FROM_LISTS =
  /^(eudr|production|latexLyTam|factoryReceipts|rubberDeliveries|coagulum|miscComp|shiftSch|warehouseItems)/

/** Kinds of values as they are stored: members that may be missing are missing, never null. */
export function readKinds(): Record<string, Kind> {
  const api = new API()
  const { options } = api.parseConfigFile(`${HOME}/tsconfig.json`)
  const snapshot = api.createSnapshot({ createPrograms: [{ rootFiles: [TYPES], compilerOptions: options }] })
  const program = snapshot.operation.createdPrograms[0]
  const { checker } = program.getProject()

  const SIMPLE = [
    [TypeFlags.Any | TypeFlags.Unknown, 'any'],
    [TypeFlags.StringLike, 'text'],
    [TypeFlags.NumberLike, 'number'],
    [TypeFlags.BooleanLike, 'flag'],
    [TypeFlags.Null | TypeFlags.VoidLike, 'none'],
  ] as const

  // Set for each collection before `kindOf` runs on it, and read at every depth below.
  let inLists = false
  function kindOf(type: Type, above: readonly number[] = []): Kind {
    // Has to come before SIMPLE, whose StringLike flag also matches literals and would lose the
    // word.
    if (inLists && type.isStringLiteralType()) return { is: 'text', of: [type.value] }
    const simple = SIMPLE.find(([flags]) => type.flags & flags)?.[1]
    if (simple) return simple
    // `string & {}`, for texts of which some are known.
    if (type.isIntersectionType() && type.getTypes().some(({ flags }) => flags & TypeFlags.String)) return 'text'
    // The ids of the types on the way down, this one included: an object type that meets itself
    // again further in ends as 'any' instead of recursing forever.
    const inner = [...above, type.id]
    const anyOf = (types: readonly Type[]) =>
      types.reduce<Kind | undefined>((all, one) => either(all, kindOf(one, inner)), undefined)
    if (type.isUnionType()) {
      // Undefined leaves no trace, whereas null counts: `number | null | undefined` gives
      // 'none|number'.
      return anyOf(type.getTypes().filter(({ flags }) => !(flags & TypeFlags.Undefined))) ?? 'none'
    }
    // A tuple's places merge into one kind: [string, number] gives {list: 'number|text'}. An empty
    // tuple has none and gives 'any'.
    if (checker.isArrayType(type) || type.isTupleType())
      return { list: anyOf(checker.getTypeArguments(type as TypeReference)) ?? 'any' }
    const members = type.getProperties()
    // Of a time they are functions; a report has a day of that name.
    const isCalled = (one: (typeof members)[number]) => !!checker.getTypeOfSymbol(one)?.getCallSignatures().length
    if (members.some((one) => ['toDate', 'getTime'].includes(one.name) && isCalled(one))) return 'time'
    if (above.includes(type.id) || type.getCallSignatures().length) return 'any'
    const each = anyOf(type.getIndexInfos().map(({ valueType }) => valueType))
    const map = Object.fromEntries(members.map((one) => [one.name, kindOf(checker.getTypeOfSymbol(one)!, inner)]))
    return members.length || each ? { ...(members.length && { map }), ...(each && { each }) } : 'any'
  }

  // The first interface in the types file is taken as the list of collections, so another one
  // declared above it would be read instead.
  const [declared] = program.getSourceFile(TYPES)!.statements.filter(isInterfaceDeclaration)
  const collections = checker.getTypeAtLocation(declared!.name)!.getProperties()
  return Object.fromEntries(
    collections.map((one) => {
      inLists = FROM_LISTS.test(one.name)
      return [one.name, kindOf(checker.getTypeOfSymbol(one)!)]
    }),
  )
}
// Writes only when run as a script: the test imports this module and must find the JSON untouched.
if (process.argv[1] === import.meta.filename) {
  const lines = Object.entries(readKinds()).map(([name, kind]) => `  ${JSON.stringify(name)}: ${JSON.stringify(kind)}`)
  writeFileSync(KINDS, `{\n${lines.join(',\n')}\n}\n`)
}
