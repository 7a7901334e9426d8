interface Resolver<Request, Evidence> {
  resolve(request: Request): Promise<Evidence | null>
}

/** Where evidence comes from; a source may prepare itself for the checks of one pass. */
interface EvidenceSource<Request, Evidence> extends Resolver<Request, Evidence> {
  verificationSession?(signal: AbortSignal): Resolver<Request, Evidence>
}

const mostAtOnce = 4
const mostKept = 2_000

/** Looks up each piece of evidence once in a pass; what was not found is looked up again. */
export function memoizeEvidenceResolver<Request, Evidence>(
  source: EvidenceSource<Request, Evidence>,
  signal: AbortSignal,
) {
  const resolver = source.verificationSession?.(signal) ?? source
  const found = new Map<string, Promise<Evidence | null>>()
  const inTurn = createLimiter(mostAtOnce)

  return async (request: Request): Promise<Evidence | null> => {
    signal.throwIfAborted()
    const key = JSON.stringify(request)
    const known = found.get(key)
    if (known) return known

    const evidence = inTurn(() => {
      signal.throwIfAborted()
      return resolver.resolve(request)
    })
    if (found.size >= mostKept) found.delete(found.keys().next().value!)
    found.set(key, evidence)
    const forget = () => {
      if (found.get(key) === evidence) found.delete(key)
    }
    evidence.then((result) => result ?? forget(), forget)
    return evidence
  }
}

/** Runs so many works at once, and the others in the order in which they came. */
function createLimiter(limit: number) {
  const waiting: (() => void)[] = []
  let running = 0
  return async <T>(work: () => Promise<T>) => {
    // Whoever ends hands the place on, so that nobody who comes later takes it.
    if (running === limit) await new Promise<void>((resolve) => waiting.push(resolve))
    else running++
    try {
      return await work()
    } finally {
      const next = waiting.shift()
      if (next) next()
      else running--
    }
  }
}
