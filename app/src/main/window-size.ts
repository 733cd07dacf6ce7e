// The main window's size, apart from its manager: the browser needs it as it starts, before anything else is loaded.
export const MAIN_WINDOW_SIZE = { width: 1475, height: 953 }
export const MAIN_WINDOW_MIN_SIZE = { width: 1238, height: 778 }
