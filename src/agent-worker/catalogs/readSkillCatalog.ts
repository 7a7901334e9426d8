/*
 * Asks the agent for its installed skills and posts them as a sorted catalog, or an error text
 * when that fails. catalogEntries trims and shortens each skill, drops names that can't be called,
 * keeps one entry for each id and returns at most 500.
 */
import { cutText } from '../../shared/memory/cutText.ts'
import type { SkillCatalogEntry } from '../../shared/records/runtimeStatus.ts'
import type { SlashCommand } from '../agentSdk.ts'
import type { MainProcess } from '../MainProcess.ts'
import {
  askAgent,
  failureText,
  type Inquiry,
  projectSettings,
  provider,
  workingTools,
} from './askAgent.ts'

/** Answers which skills are installed for the user and the workspace. */
export async function readSkillCatalog(
  main: Pick<MainProcess, 'postToMain'>,
  { requestId, ...inquiry }: Inquiry,
) {
  const reply = { type: 'skill-catalog-result', requestId } as const
  try {
    // These options replace askAgent's defaults of the same name instead of adding to them. That
    // is why workingTools has to be repeated beside ToolSearch.
    const { skills } = await askAgent(
      inquiry,
      {
        settingSources: ['user', ...(await projectSettings(inquiry))],
        tools: ['Skill'],
        disallowedTools: [...workingTools, 'ToolSearch'],
        skills: 'all',
      },
      (agent) => agent.reloadSkills(),
    )
    const catalog = {
      ...provider,
      status: 'ready' as const,
      message: null,
      skills: catalogEntries(skills),
      generatedAt: new Date().toISOString(),
    }
    main.postToMain({ ...reply, catalog, error: null })
  } catch (failure) {
    const error = failureText(failure, 'Claude skill discovery failed.')
    main.postToMain({ ...reply, catalog: null, error })
  }
}

export function catalogEntries(skills: readonly SlashCommand[]): SkillCatalogEntry[] {
  const entries = skills.map(catalogEntry).filter(({ id }) => isSkillId(id))
  // Of several skills with one name, the last one runs.
  const byId = new Map(entries.map((entry) => [entry.id, entry]))
  // Sorting comes before the cut, so with more than 500 skills the last ones by name are left out.
  const byName = [...byId.values()].sort((a, b) => a.displayName.localeCompare(b.displayName))
  return byName.slice(0, 500)
}

function catalogEntry({ name, description, argumentHint, aliases = [] }: SlashCommand) {
  // Trimmed before ids are compared, so " weekly " and "weekly" count as one skill.
  const id = name.trim()
  return {
    id,
    displayName: id,
    description: shortened(description, 500),
    argumentHint: shortened(argumentHint, 200),
    aliases: [...new Set(aliases.map((alias) => alias.trim()))]
      .filter((alias) => isSkillId(alias) && alias !== id)
      .slice(0, 20),
  }
}

/**
 * One to 200 characters, beginning with a letter or digit: "pdf:read" passes, "-hidden" and "two
 * words" don't.
 */
function isSkillId(text: string) {
  return /^[a-z0-9][a-z0-9._:-]{0,199}$/i.test(text)
}

function shortened(text: string | undefined, length: number) {
  return cutText((text ?? '').trim(), length)
}
