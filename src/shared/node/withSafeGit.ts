/**
 * An environment in which Git starts no program that a folder's own settings name as soon as somebody asks
 * how the folder stands: it may come from somebody else.
 */
export function withSafeGit<Environment extends Record<string, string | undefined>>(
  environment: Environment,
) {
  const count = Number(environment.GIT_CONFIG_COUNT) || 0
  return {
    ...environment,
    GIT_CONFIG_COUNT: String(count + 1),
    [`GIT_CONFIG_KEY_${count}`]: 'core.fsmonitor',
    [`GIT_CONFIG_VALUE_${count}`]: 'false',
  }
}
