// Takes the place of the pattern engine that the documents' SDK brings for its pipeline queries, which no page asks: it
// would be a fifth of every page's first scripts.
export const RE2JS = {
  compile(): never {
    throw new Error('Queries with patterns are not part of this build')
  },
}
