// Copies text, also where the browser has no clipboard service, and reads cells that were copied from a spreadsheet.

/** False: the device does not allow it. */
export async function copyText(text: string): Promise<boolean> {
  try {
    await navigator.clipboard.writeText(text)
    return true
  } catch {
    const box = Object.assign(document.createElement('textarea'), { value: text })
    document.body.append(box)
    box.select()
    const done = document.execCommand('copy')
    box.remove()
    return done
  }
}

/** Rows and cells as they stood there. A cell with line breaks or tabs comes between quotation marks, its own ones doubled. */
export function copiedCells(text: string): string[][] {
  const rows: string[][] = [[]]
  const plain = text.replace(/\r\n?/g, '\n').replace(/\n$/, '')
  for (const [, quoted, bare = '', end] of plain.matchAll(/(?:"((?:[^"]|"")*)"(?=[\t\n]|$)|([^\t\n]*))(\t|\n|$)/g)) {
    rows.at(-1)!.push((quoted?.replaceAll('""', '"') ?? bare).normalize('NFC').trim())
    if (end === '\n') rows.push([])
    if (!end) break
  }
  return rows
}
