// Runs before the style sheet, so that a light window never flashes dark.
import { readStored } from './core/stored-keys.ts'

if (readStored('theme') !== 'dark') document.documentElement.dataset.theme = 'light'
