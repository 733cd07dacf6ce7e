// How much a hit counts for the kind of file that it lies in: who asks about a project mostly means its own code.
import { languageOf } from '../../../foundation/workspace/source-files.ts'

const SIDE_FILE =
  /(^|\/)(tests?|__tests__|specs?|fixtures?|testdata|examples?|benchmarks?)\/|[._-](test|spec)\.\w+$|(^|\/)test_[^/]*$|\.d\.[cm]?ts$/i

export const fileWeight = (path: string) => (SIDE_FILE.test(path) ? 0.6 : languageOf(path) ? 1 : 0.75)
