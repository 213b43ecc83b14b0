// Drops the database client's warnings about its older switches for the on-device store. Import it after the gate.

export {}

const OUTDATED = /enableIndexedDbPersistence|enableMultiTabIndexedDbPersistence|FirestoreSettings\.(localC|c)ache/
const print = console.warn

console.warn = (...said: unknown[]) => {
  try {
    if (OUTDATED.test(said.map((part) => ` ${String(part)}`).join(''))) return
  } catch {
    // What cannot be turned into text is printed.
  }
  print(...said)
}
