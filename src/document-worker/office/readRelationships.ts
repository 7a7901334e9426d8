import { posix } from 'node:path'
import { readXml } from './readXml.ts'

/** The parts that a part names, by the id that it has for each. */
export function readRelationships(parts: ReadonlyMap<string, string>, part: string) {
  const folder = posix.dirname(part)
  const targets = new Map<string, string>()
  readXml(parts.get(`${folder}/_rels/${posix.basename(part)}.rels`) ?? '', null, {
    opened(name, attribute) {
      const [id, target] = [attribute('Id'), attribute('Target')]
      if (name !== 'Relationship' || !id || !target) return
      const path = target.replaceAll('\\', '/')
      // With a slash before it, it begins at the archive's top.
      targets.set(id, posix.join(path.startsWith('/') ? '' : folder, path).replace(/^\//, ''))
    },
  })
  return targets
}
