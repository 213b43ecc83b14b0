/** What is not there, by its name; blanks are nothing. */
export const lacking = (wanted: readonly (readonly [value: unknown, name: string])[]) =>
  wanted.filter(([value]) => !(typeof value === 'string' ? value.trim() : value)).map(([, name]) => name)
