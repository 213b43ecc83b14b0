// What the map's tool bar brings: search, fill layers, themes, weather, outlines.
import './layers.css'
import './overlays'
import './search'
import './themes'
import './weather-panel'

export { weatherShown } from './weather'
