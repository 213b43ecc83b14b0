// What a product's name says about its group and unit.
import { categoryKeywords, productUnits } from '#vpp/constants'

/** The first group of which a word stands in the name, with that word. */
export function suggestedCategory(productName = '') {
  const name = productName.toLowerCase()
  if (name.length < 2) return
  for (const [category, words] of Object.entries(categoryKeywords)) {
    const word = words.find((one) => name.includes(one))
    if (word) return { category, word }
  }
}

export function suggestProductUnit(productName: string) {
  const name = productName.toLowerCase()
  return productUnits.find(([word]) => name.includes(word))?.[1]
}
