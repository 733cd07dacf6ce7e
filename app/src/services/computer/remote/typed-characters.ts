// Characters that a host's keyboard lacks, such as Chinese. xdotool binds each to a key for a moment only, and a program
// that reads the keyboard's map later than that types another one. So they all get keys for as long as the typing lasts.
import { shellQuoteSingle as quote } from '../../../foundation/workspace/remote-path.ts'

const PIECE_CHARS = 200
/** Two to a key: of the keys that no keyboard has, most layouts leave 17 free. */
const PIECE_FOREIGN_CHARS = 24

/** Many layouts have these only as accents for the next letter. */
const OFTEN_LACKING = new Map(Object.entries({ '`': 'grave', '^': 'asciicircum', '~': 'asciitilde' }))

const isForeign = (character: string) => OFTEN_LACKING.has(character) || /\P{ASCII}/u.test(character)
const foreignOf = (text: string) => [...new Set(text)].filter(isForeign)

/** One command each. */
export function piecesToType(text: string): string[] {
  const pieces = ['']
  const foreign = new Set<string>()
  for (const character of text) {
    if (isForeign(character)) foreign.add(character)
    if (pieces.at(-1)!.length >= PIECE_CHARS || foreign.size > PIECE_FOREIGN_CHARS) {
      pieces.push('')
      foreign.clear()
      if (isForeign(character)) foreign.add(character)
    }
    pieces[pieces.length - 1] += character
  }
  return pieces
}

/** Reads the map twice: first for what it has, then to write it out with the free keys in use, if anything is lacking. */
const ADD_KEYS = `
FNR == NR {
  if ($1 == "key") taken[$2] = 1
  for (i = 1; i <= NF; i++) { sub(/,$/, "", $i); known[$i] = 1 }
  next
}
FNR == 1 {
  all = split(wanted, wish, " ")
  for (i = 1; i <= all; i++) if (!(wish[i] in known)) name[++n] = wish[i]
  if (!n) exit 1
}
/^xkb_/ { section = $1 }
section == "xkb_keycodes" && $1 ~ /^</ && !($1 in taken) { free[++count] = $1 }
section == "xkb_symbols" && /^};/ {
  for (i = 1; i <= n && count; i += 2) printf "key %s { [ %s, %s ] };\\n", free[count--], name[i], (i < n ? name[i + 1] : name[i])
}
{ print }`

/** Where the map can't be changed, the command runs as it is. */
export function withKeysFor(text: string, command: string): string {
  const foreign = foreignOf(text)
  if (!foreign.length) return command
  const names = foreign.map(
    (character) =>
      OFTEN_LACKING.get(character) ?? `U${character.codePointAt(0)!.toString(16).toUpperCase().padStart(4, '0')}`,
  )
  const addKeys = `awk -v wanted=${quote(names.join(' '))} ${quote(ADD_KEYS)}`
  return [
    'own=$(mktemp) && new=$(mktemp)',
    `xkbcomp -w0 -xkb "$DISPLAY" "$own" 2>/dev/null && ${addKeys} "$own" "$own" > "$new" && xkbcomp -w0 "$new" "$DISPLAY" 2>/dev/null && sleep 0.3`,
    command,
    'code=$?',
    '[ -s "$new" ] && sleep 0.5 && xkbcomp -w0 "$own" "$DISPLAY" 2>/dev/null', // the last keys may not have been read yet
    'rm -f "$own" "$new"',
    'exit $code',
  ].join('; ')
}
