// Answers the page's channels about skills.
import type { Handlers } from '../../bridge/channel.ts'
import type { SKILL_CHANNELS } from '../../bridge/channels/skills.ts'
import type { Services } from '../../entrances/services.ts'
import { createSkillCatalog } from '../../services/skills/catalog.ts'
import { readEnabledMap, setSkillEnabled, storeExists } from '../../services/skills/enabled-store.ts'
import { readSkillContent, scanSkills } from '../../services/skills/scanner.ts'
import { withSkillUsage } from '../../services/skills/usage-ledger.ts'
import { createUserSkill, deleteUserSkill } from '../../services/skills/user-skills.ts'

/**
 * One catalog is made for the life of the handlers, while the place to look for skills is worked
 * out again for each call. Scans and reads go to the files, the switches to the store of enabled
 * skills, and the catalog channels to the catalog. In `skills:set-enabled`, anything but an
 * explicit `false` switches the skill on.
 */
export function createSkillChannelHandlers({ userData, gateway }: Services) {
  const catalog = createSkillCatalog(userData)
  // A function and not a value, because the workspace can change while the handlers live on; a
  // stored path would keep pointing at the first one.
  const place = () => ({ userData, workspacePath: gateway.getWorkspace().workspacePath })

  return {
    'skills:scan': async () => {
      const scan = await scanSkills(place())
      // Usage is added after the scan and replaces just the `skills` field; the rest of the scan's
      // result passes through.
      return { ...scan, skills: withSkillUsage(userData, scan.skills) }
    },
    'skills:enabled-get': () => ({ enabled: readEnabledMap(userData), exists: storeExists(userData) }),
    'skills:set-enabled': (_page, { id, enabled }) => ({ enabled: setSkillEnabled(userData, id, enabled !== false) }),
    'skills:read': (_page, skillPath) => readSkillContent(skillPath, place()),
    'skills:create': (page, fields) => {
      const created = createUserSkill(userData, fields)
      // Sent to the page that asked, before its own reply, with the same object. It goes out
      // whatever `created` says, so a listener has to look at the result itself.
      page.send('zolvar:skills-changed', created)
      return created
    },
    'skills:delete': (_page, { dir }) => deleteUserSkill(place(), dir),

    'skills:catalog-list': (_page, request) => catalog.listEntries(request),
    'skills:catalog-preview': (_page, { id }) => catalog.preview(id),
    'skills:catalog-install': (_page, { id }) => catalog.install(id),
  } satisfies Handlers<typeof SKILL_CHANNELS>
}
