// What a collection may hold, said once beside its type (`LOT_FIELDS` in `records/lots`). Forms, workbooks, the server and
// readers ask it through `utils/documents/declared`. Plain values only: no functions, no imports.

interface Named {
  /** As people read it in a refusal: "Diện tích". */
  label: string
}
interface Numeric extends Named {
  /** Older programs store it as text, too. */
  texts?: true
}
export interface DeclaredNumber extends Numeric {
  is: 'number'
  unit?: string
  /** Beyond these a value is impossible, and refused. */
  min?: number
  max?: number
  /** Beyond these it is asked about once. */
  usual?: readonly [least: number, most: number]
  whole?: true
  /** A list of such numbers: kilograms of each kind. */
  many?: true
}
export interface DeclaredYear extends Numeric {
  is: 'year'
  from: number
  /** Years after this one. */
  ahead: number
}
export interface DeclaredDay extends Named {
  is: 'day'
  from: string
  /** Days after today; beyond `usual` it is asked about. */
  ahead: number
  usual?: number
  /** Words may stand there, too ("không rõ"): only what is written as a day is judged. */
  texts?: true
  /** Days before today; what is older is asked about: in January people type the old year. */
  usualPast?: number
}
export interface DeclaredChoice<Value> extends Named {
  is: 'choice'
  of: readonly Value[]
}
/** The id of a document that is there: written afterwards, it would not be judged by what names it already. */
export interface DeclaredReference extends Named {
  is: 'reference'
  to: string
  /** A list of such. */
  many?: true
}

/** By it people and other records find this one: spelt otherwise it would be a second one (`plainCode` of `utils/text`). */
export interface DeclaredCode extends Named {
  is: 'code'
  /** Capitals: "TT-QL 04"; joined: without a blank, too; a number has no 0 before it. */
  written?: 'capitals' | 'joined' | 'number'
}

/** Entries of a list, each with fields of its own. */
export interface DeclaredRows extends Named {
  is: 'rows'
  of: Readonly<Record<string, Held>>
  /** The fields that make an entry one of its kind: nothing stands in the list twice, and is counted twice. */
  by?: readonly string[]
}

/** What suits a member of the record's type: a text is no number, a closed list holds the type's own words. */
export type Held<Value = unknown> = unknown extends Value
  ? | DeclaredNumber
    | DeclaredYear
    | DeclaredDay
    | DeclaredChoice<unknown>
    | DeclaredReference
    | DeclaredCode
    | DeclaredRows
  : | (Extract<Value, number> extends never ? never : DeclaredNumber | DeclaredYear)
    | (Extract<Value, readonly unknown[]> extends never
        ? never
        : DeclaredRows | ((DeclaredNumber | DeclaredReference) & { many: true }))
    | (Extract<Value, string> extends never
        ? never
        : DeclaredDay | DeclaredChoice<Extract<Value, string>> | DeclaredReference | DeclaredCode)

export interface Declaration<Record extends object = any> {
  /** The collection. */
  name: string
  holds: { readonly [Key in keyof Record]?: Held<Record[Key]> }
  /** Days or numbers of which the first is never beyond the second: begin and end. */
  rising?: readonly (readonly [keyof Record & string, keyof Record & string])[]
  /**
   * Members that are text, and lists of texts: screens search and join them, and one of another kind would stop them. Such a
   * list names each thing once.
   */
  texts?: readonly (keyof Record & string)[]
  lists?: readonly (keyof Record & string)[]
  /** Members that are records, and lists of such. */
  maps?: readonly (keyof Record & string)[]
  tables?: readonly (keyof Record & string)[]
  /** Whatever is not named here is text, a mark or a time: forms of many texts need not name them all. */
  others?: 'text'
  /** Lists stand in its order, and leave out a record that lacks it: nobody takes it away. */
  orderedBy?: keyof Record & string
  /** What older records lack, and screens rely on. */
  lacking?: Partial<Record>
  /** Written by the server's own code alone. */
  server?: readonly (keyof Record & string)[]
}
