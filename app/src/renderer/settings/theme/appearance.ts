// How the window looks: its theme, and the three sliders. Each is kept in the page's storage and applied at every start.
import { clamp } from '../../../foundation/base/clamp.ts'
import { bridge } from '../../core/bridge.ts'
import { readStored, type StoredName, writeStored } from '../../core/stored-keys.ts'
import { markChoice, paintRangeFill } from '../../ui/controls.ts'
import { $ } from '../../ui/dom.ts'
import { t } from '../../ui/i18n.ts'

const NEUTRAL_TEMPERATURE = 50

export interface Slider {
  stored: StoredName
  range: HTMLInputElement
  tag: HTMLElement
  initial: number
  label(value: number): string
  apply(value: number): void
}

function setRootData(name: string, value: string) {
  if (value) document.documentElement.dataset[name] = value
  else delete document.documentElement.dataset[name]
}

export function applyTheme(mode: string) {
  const theme = mode === 'dark' ? 'dark' : 'light'
  setRootData('theme', theme === 'light' ? theme : '') // the style sheet's base is dark
  writeStored('theme', theme)
  markChoice($('theme-choice'), 'theme-value', theme)
}

/** From -1, the coolest, to 1. */
const biasOf = (temperature: number) => (temperature - NEUTRAL_TEMPERATURE) / NEUTRAL_TEMPERATURE

function colorTempLabel(temperature: number) {
  const bias = biasOf(temperature)
  if (!bias) return t('color_temp_neutral')
  return `${t(bias < 0 ? 'color_temp_cool' : 'color_temp_warm')} ${Math.round(Math.abs(bias) * 100)}%`
}

function applyColorTemperature(temperature: number) {
  const bias = biasOf(temperature)
  const tint = bias > 0 ? 'warm' : 'cool'
  const filters = {
    warm: `sepia(${0.32 * bias}) hue-rotate(${-10 * bias}deg)`,
    cool: `hue-rotate(${14 * bias}deg) saturate(${1 - 0.06 * bias})`,
  }
  document.documentElement.style.filter = bias ? filters[tint] : ''
  setRootData('colorTemp', bias ? tint : '')
}

const percent = { initial: 100, label: (value: number) => `${value}%` }

export const appearanceSliders = (): Slider[] => [
  {
    ...percent,
    stored: 'windowOpacity',
    range: $('theme-opacity'),
    tag: $('opacity-value'),
    apply: (value) => bridge.setWindowOpacity?.(value / 100),
  },
  {
    ...percent,
    stored: 'fontSize',
    range: $('theme-font-size'),
    tag: $('font-size-value'),
    apply: (value) => bridge.setWindowZoom?.(value / 100),
  },
  {
    stored: 'colorTemperature',
    range: $('theme-color-temp'),
    tag: $('color-temp-value'),
    initial: NEUTRAL_TEMPERATURE,
    label: colorTempLabel,
    apply: applyColorTemperature,
  },
]

function setSlider({ stored, range, tag, label, apply }: Slider, wanted: number) {
  range.valueAsNumber = wanted // the control holds it to its range and step
  const value = range.valueAsNumber
  tag.textContent = label(value)
  paintRangeFill(range)
  apply(value)
  writeStored(stored, String(value))
}

export function restoreSlider(slider: Slider) {
  const value = Number.parseFloat(readStored(slider.stored))
  setSlider(slider, Number.isFinite(value) ? value : slider.initial)
}

/**
 * The font size moves its own slider under the pointer, and the two would chase each other. So a drag is measured
 * against the slider as it lay when the drag began.
 */
export function bindSlider(slider: Slider) {
  const { range } = slider
  let track: DOMRect | undefined
  let dragged: number | undefined

  range.addEventListener('pointerdown', () => {
    track = range.getBoundingClientRect()
  })
  range.addEventListener('pointermove', ({ clientX, buttons }) => {
    if (!track || !buttons) return
    const [min, max] = [Number(range.min), Number(range.max)]
    dragged = min + clamp((clientX - track.left) / track.width, 0, 1) * (max - min)
    setSlider(slider, dragged)
  })
  range.addEventListener('lostpointercapture', () => {
    track = dragged = undefined
  })
  range.addEventListener('input', () => setSlider(slider, dragged ?? range.valueAsNumber))
}
