// Where the person stands among the company's lots, in words: the coordinates stay on the device.

/** Nothing for a question that does not ask for it. `status` shows what is going on. */
export const viTriLo = (_question: string, _status: (text: string) => void): Promise<{ moTa: string } | undefined> =>
  Promise.resolve(undefined)
