// Reads what the AI says about laws; it may put other words around its JSON.

export type Given = Record<string, unknown>

const isObject = (value: unknown): value is Given => !!value && typeof value === 'object' && !Array.isArray(value)
export const textOf = (value: unknown) => (typeof value === 'string' ? value.trim() : '')

function parse(answer: string, [first, last]: readonly [string, string]): unknown {
  try {
    return JSON.parse(answer)
  } catch {
    try {
      return JSON.parse(answer.slice(answer.indexOf(first), answer.lastIndexOf(last) + 1))
    } catch {
      throw new Error('AI trả lời không trọn vẹn. Hãy thử lại.')
    }
  }
}

/** Undefined where the answer holds no list. Fails on one that cannot be read. */
export function readList(answer: string): Given[] | undefined {
  const list = parse(answer, ['[', ']'])
  return Array.isArray(list) ? list.filter(isObject) : undefined
}

export function readObject(answer: string): Given {
  const found = parse(answer, ['{', '}'])
  return isObject(found) ? found : {}
}
