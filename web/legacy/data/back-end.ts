// The back end's client comes with the shell's start. Until then there is nothing to read, write or sign in to.
export type Client = typeof import('./client')

let client: Client | undefined

export const backEnd = () => client

export async function loadBackEnd(): Promise<Client> {
  try {
    return (client ??= await import('./client'))
  } catch (error) {
    console.error(error)
    throw new Error('Firebase SDK not loaded')
  }
}
