// `data-` attributes that other modules read, from an object: `<input ${dataset({ td: day, muong: 5 })} />`.
import { noChange } from 'lit-html'
import { Directive, directive, type ElementPart } from 'lit-html/directive.js'

export type DataAttributes = Record<string, string | number | null | undefined>

class Dataset extends Directive {
  render(_data: DataAttributes | undefined) {
    return noChange
  }

  override update({ element }: ElementPart, [data = {}]: [DataAttributes | undefined]) {
    const { dataset } = element as HTMLElement
    for (const [name, value] of Object.entries(data))
      if (value === null || value === undefined) delete dataset[name]
      else if (dataset[name] !== String(value)) dataset[name] = String(value)
    return noChange
  }
}

export const dataset = directive(Dataset)
