// Files that were found by their name and opened in place of the path that was asked for.
import { normWritePath } from '../../../trace/tools/tool-args.ts'
import { confirmDialog } from '../../../ui/dialogs.ts'
import { t } from '../../../ui/i18n.ts'

export interface ArtifactPathTranslation {
  inputPath: string
}

const artifactPathTranslations = new Map<string, ArtifactPathTranslation>()

export function markArtifactPathTranslated(resolvedPath: string, translation: ArtifactPathTranslation) {
  artifactPathTranslations.set(normWritePath(resolvedPath), translation)
}

export const getArtifactPathTranslation = (path: string) => artifactPathTranslations.get(normWritePath(path))

/** A save can't be taken back, so the first one to a file that the program chose is confirmed. */
export async function confirmTranslatedPathSave(filePath: string) {
  const translation = getArtifactPathTranslation(filePath)
  if (!translation) return true
  const confirmed = await confirmDialog(t('files_confirm_translated_save', translation.inputPath, filePath))
  if (confirmed) artifactPathTranslations.delete(normWritePath(filePath))
  return confirmed
}
