// Members that are called here and built elsewhere later. Whoever builds a module takes its lines out of this file.
import type {} from './modules'

declare module './modules' {
  interface Modules {}
}
