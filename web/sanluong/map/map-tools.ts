// What the map's tool bar brings: search, fill layers, themes, weather, outlines.
import './map-tools.css'
import './map-overlays'
import './map-search'
import './map-themes'
import './weather-panel'

export { isWeatherShown } from './map-weather'
