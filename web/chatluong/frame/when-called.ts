// Operations of a page-wide object whose files come with their screens: who calls one by its name before waits for it.

/** `load` brings the file that puts the operations themselves into `owner`. */
export const whenCalled = <Owner extends object>(
  owner: () => Owner,
  load: () => Promise<unknown>,
  ...names: (keyof Owner & string)[]
) =>
  Object.fromEntries(
    names.map((name) => [
      name,
      async (...args: unknown[]) => {
        await load()
        return (owner()[name] as (...args: unknown[]) => unknown)(...args)
      },
    ]),
  ) as Partial<Owner>
