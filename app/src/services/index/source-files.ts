// Which folders and files the code index, the change watch and the search leave out.

export const IGNORED_DIRS: ReadonlySet<string> = new Set([
  ...['node_modules', '.git', 'dist', 'build', 'out', '.zolvar', 'coverage', '__pycache__', '.venv', 'venv'],
  ...['.next', '.nuxt', 'target', 'vendor', 'win-unpacked'],
])

/** Extensions of files that are not searched for text. */
export const BINARY_EXT: ReadonlySet<string> = new Set(
  (
    '.png .jpg .jpeg .gif .webp .ico .bmp .svg .psd .ai .zip .7z .rar .gz .tgz .bz2 .xz .tar .exe .dll .so .dylib ' +
    '.bin .o .obj .a .lib .wasm .pdf .doc .docx .xls .xlsx .ppt .pptx .woff .woff2 .ttf .otf .eot .mp4 .mp3 .wav ' +
    '.avi .mov .mkv .webm .flac .sqlite .db .mdb .pyc .pyo .class .jar .apk .dmg .iso'
  ).split(' '),
)
