/*
 * Offers the model a fixed table of tools over the memory repository and the library, and refuses
 * changes that a run may not make. A call enters through `execute`, which checks the name and, for
 * the tools in `changes`, the run itself; the wrapper from `tool` then parses the input before the
 * handler sees it. Handlers that change an existing document by its id read it first, check it and
 * the new text, and only then call the repository. The health and library services are optional
 * and can be plugged in or taken out while the object lives, so handlers look them up at the time
 * of the call.
 */
import type * as z from 'zod'
import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import {
  type DescribedDocument,
  type MemoryDocument,
  memoryArtifactReferenceSchema,
  memoryRelationshipsSchema,
} from '../../shared/memory/memoryDocument.ts'
import {
  type LibraryItem,
  type LibraryQuery,
  libraryReferenceSchema,
} from '../../shared/records/library.ts'
import type { AssertionFinding, HealthReport } from '../../shared/records/memoryHealth.ts'
import {
  memoryToolArguments as given,
  type MemoryToolName,
} from '../../shared/records/memoryTools.ts'
import type { MemoryRepository } from '../repository/MemoryRepository.ts'
import type { RelatedDocuments } from '../repository/memoryRelationships.ts'
import {
  assertChangesMemory,
  assertNoInstructions,
  type MemoryToolContext,
} from './assertMayChange.ts'
import {
  assertDeclaresNoTask,
  assertNewLinksResolve,
  assertNoTask,
  pendingDocument,
} from './checkNewText.ts'

interface HealthService {
  run(options: { trigger: 'agent' }): Promise<HealthReport>
}

interface NewAssertions {
  runId: string
  toolName: MemoryToolName
  /**
   * The document id for a patch or an append. A new document has no id yet, so its requested path
   * stands in or, without one, its title.
   */
  targetKey: string
  /** Null for a new document. */
  currentMarkdown: string | null
  /**
   * For an append this is only the added content, and `currentMarkdown` is then an empty string,
   * not null.
   */
  proposedMarkdown: string
}

interface AssertionLinter {
  inspect(request: NewAssertions): AssertionFinding[]
}

interface AssertionStore {
  recordAssertions(findings: AssertionFinding[]): Promise<unknown>
}

interface Library {
  query(query: LibraryQuery): unknown
  read(itemId: string, offset: number, limit: number): unknown
  get(itemId: string): LibraryItem | null | undefined
}

/** All others only read. */
const changes: ReadonlySet<string> = new Set<MemoryToolName>([
  'memory_create',
  'memory_patch',
  'memory_verify',
  'memory_link',
  'memory_append',
  'memory_move',
  'memory_trash',
  'memory_restore',
  'memory_undo',
])

/**
 * What is left of the parsed arguments once the handler has taken out the id: direction, offset
 * and limit.
 */
type RelationshipPage = Omit<z.infer<typeof given.memory_related>, 'documentId'>

/** Everything that the model can do with memory and the library, and what it is kept from. */
export class ControlledMemoryTools {
  #memory: MemoryRepository
  /**
   * One object for all three parts, so that they are either all there or all absent.
   */
  #health: { service: HealthService; linter: AssertionLinter; store: AssertionStore } | undefined
  #library: Library | undefined

  constructor(memory: MemoryRepository) {
    this.#memory = memory
  }

  /** Answers what takes it out again. */
  configureHealth(service: HealthService, linter: AssertionLinter, store: AssertionStore) {
    // A new object for each call, whose identity marks this configuration. If a later call has
    // replaced it, the older function finds another object and leaves the newer one in place.
    const health = { service, linter, store }
    this.#health = health
    return () => {
      if (this.#health === health) this.#health = undefined
    }
  }

  /** Answers what takes it out again. */
  configureLibrary(library: Library) {
    this.#library = library
    return () => {
      if (this.#library === library) this.#library = undefined
    }
  }

  get names() {
    return Object.keys(this.#tools) as MemoryToolName[]
  }

  /** Runs a tool with whatever the model passed. */
  async execute(name: string, input: unknown, context: MemoryToolContext): Promise<unknown> {
    // Looks only at the table's own keys. An inherited name such as "toString" would otherwise
    // find a function and get past this check.
    if (!Object.hasOwn(this.#tools, name))
      throw new ProductError('unsupported', 'Unknown controlled memory tool')
    // Comes before the input is parsed, so a run that may only read is told so even if its
    // arguments are wrong too.
    if (changes.has(name)) assertChangesMemory(context)
    return this.#tools[name as MemoryToolName](input, context)
  }

  /**
   * `satisfies` makes the compiler demand an entry for every tool name, while each entry keeps its
   * own type. The handlers are closures over the instance and so see services that were configured
   * after construction.
   */
  #tools = {
    memory_read: tool(given.memory_read, ({ documentId }) => this.#memory.read(documentId)),
    memory_show: tool(given.memory_show, async ({ documentId }) =>
      artifactReference(await this.#memory.read(documentId)),
    ),
    memory_search: tool(given.memory_search, (query) => this.#memory.search(query)),
    memory_related: tool(given.memory_related, async ({ documentId, ...page }) =>
      relationshipPage(await this.#memory.listRelationships(documentId), page),
    ),
    memory_create: tool(given.memory_create, async (request, context) => {
      const { title, path, markdown } = request
      // Without a mode in the path check below, even a conversation cannot create an instruction
      // file here. The pending document joins the link targets, because a text may link to the
      // very document that it is about to become.
      assertDeclaresNoTask(request.frontmatter)
      if (path) assertNoInstructions(path, this.#memory.manifest)
      const document = pendingDocument(request)
      await assertNewLinksResolve(markdown, document, async () => [
        ...(await this.#memory.list()),
        document,
      ])
      this.#adviseOn('memory_create', context, path || title, null, markdown)
      return this.#memory.create(request)
    }),
    memory_patch: tool(given.memory_patch, async (request, context) => {
      const { documentId, markdown } = request
      assertDeclaresNoTask(request.frontmatter)
      const current = await this.#readEditable(documentId, context)
      // Keys of the request win: stored { a: 1, b: 2 } with a requested { b: 3 } gives { a: 1, b:
      // 3 }. The merged form serves only the link check, so that a patch which itself marks the
      // links as prospective is judged by that mark. The repository gets the request as it came.
      const frontmatter = { ...current.frontmatter, ...request.frontmatter }
      await this.#checkLinks(markdown, { ...current, frontmatter })
      this.#adviseOn('memory_patch', context, documentId, current.markdown, markdown)
      return this.#memory.patch(request)
    }),
    memory_verify: tool(given.memory_verify, async (request, context) => {
      await this.#readEditable(request.documentId, context)
      // `method` stands after the spread, so nothing in the request can replace it.
      return this.#memory.verify({ ...request, method: 'agent-source-check' })
    }),
    memory_link: tool(given.memory_link, async (request, context) => {
      // Only the source has to be editable, since the target is not checked here.
      const { sourceId, targetId, expectedRevision } = request
      await this.#readEditable(sourceId, context)
      return this.#memory.link(sourceId, targetId, expectedRevision)
    }),
    memory_append: tool(given.memory_append, async (request, context) => {
      const { documentId, content, expectedRevision } = request
      // Checks the added content alone. Links that the document already has are exempt, so an old
      // dead link does not block an addition.
      await this.#checkLinks(content, await this.#readEditable(documentId, context))
      this.#adviseOn('memory_append', context, documentId, '', content)
      return this.#memory.append(documentId, content, expectedRevision)
    }),
    memory_move: tool(given.memory_move, async ({ documentId, destination, expectedRevision }) => {
      // Both ends count: an instruction file may not leave its place, and no other document may
      // land on one.
      await this.#readMovable(documentId)
      assertNoInstructions(destination, this.#memory.manifest)
      return this.#memory.move(documentId, destination, expectedRevision)
    }),
    memory_trash: tool(given.memory_trash, async ({ documentId, expectedRevision }) => {
      await this.#readMovable(documentId)
      return this.#memory.trash(documentId, expectedRevision)
    }),
    memory_restore: tool(given.memory_restore, ({ undoToken }) => this.#memory.restore(undoToken)),
    memory_undo: tool(given.memory_undo, ({ undoToken }) => this.#memory.undo(undoToken)),
    memory_validate: tool(given.memory_validate, () => this.#validate()),
    library_search: tool(given.library_search, (query) => this.#openLibrary().query(query)),
    library_read: tool(given.library_read, ({ itemId, offset, limit }) =>
      this.#openLibrary().read(itemId, offset, limit),
    ),
    library_show: tool(given.library_show, ({ itemId, locator }) => {
      const item = this.#openLibrary().get(itemId)
      if (!item || item.missingAt) throw new ProductError('not-found', 'Library item not found.')
      return libraryReferenceSchema.parse({ ...item, locator })
    }),
  } satisfies Record<MemoryToolName, unknown>

  /**
   * Passing the mode on lets a conversation edit the two instruction files that are about the
   * user. The document is returned so that callers need not read it again.
   */
  async #readEditable(documentId: string, { mode }: MemoryToolContext) {
    const document = await this.#memory.read(documentId)
    assertNoTask(document)
    assertNoInstructions(document.path, this.#memory.manifest, mode)
    return document
  }

  /**
   * Passes no mode, so what a conversation may edit it still may not move or trash.
   */
  async #readMovable(documentId: string) {
    const document = await this.#memory.read(documentId)
    assertNoTask(document)
    assertNoInstructions(document.path, this.#memory.manifest)
  }

  #checkLinks(text: string, document: DescribedDocument) {
    // The list is handed over as a function because it is needed only if the text has a new link
    // that does not point into the library.
    return assertNewLinksResolve(text, document, () => this.#memory.list())
  }

  /** Keeps what the text states without proof for the user to look at. The write never waits for it. */
  #adviseOn(
    toolName: MemoryToolName,
    { runId }: MemoryToolContext,
    targetKey: string,
    currentMarkdown: string | null,
    proposedMarkdown: string,
  ) {
    if (!this.#health) return
    const { linter, store } = this.#health
    // The linter can throw at once and the store can reject later. Both ways end in
    // `recordFailure`, so neither can stop the write that follows.
    try {
      const request = { runId, toolName, targetKey, currentMarkdown, proposedMarkdown }
      const findings = linter.inspect(request)
      if (findings.length) store.recordAssertions(findings).catch(recordFailure)
    } catch (failure) {
      recordFailure(failure)
    }
  }

  async #validate() {
    // The shape of the answer depends on the configuration: without a health service it is the
    // repository's own validation, otherwise a summary of a full health run.
    if (!this.#health) return this.#memory.validate()
    const report = await this.#health.service.run({ trigger: 'agent' })
    const { runId, ruleSetVersion, status, counts, deltaCounts, message } = report
    return { runId, ruleSetVersion, status, counts, deltaCounts, message }
  }

  #openLibrary() {
    if (this.#library) return this.#library
    throw new ProductError('runtime-unavailable', 'Library is not open')
  }
}

function recordFailure(failure: unknown) {
  diagnostics.capture('maintenance.failed', failure)
}

function tool<Arguments extends z.ZodType>(
  schema: Arguments,
  run: (request: z.output<Arguments>, context: MemoryToolContext) => unknown,
) {
  // Being async, it turns a failed parse or a handler that throws at once into a rejection, so
  // callers have one kind of failure to handle.
  return async (input: unknown, context: MemoryToolContext) => run(schema.parse(input), context)
}

function artifactReference({ id, revision, title, path }: MemoryDocument) {
  return memoryArtifactReferenceSchema.parse({
    artifactKind: 'memory',
    documentId: id,
    revision,
    title,
    displayName: path.slice(path.lastIndexOf('/') + 1),
    relativePath: path,
    operation: 'shown',
  })
}

function relationshipPage(
  { source, items, unresolvedOutgoingLinks }: RelatedDocuments,
  { direction, offset, limit }: RelationshipPage,
) {
  // Filters before it cuts the page, so that `total` and the offsets count only relationships in
  // the wanted direction.
  const wanted = items.filter(
    ({ directions }) => direction === 'both' || directions.includes(direction),
  )
  // With 45 matches and a limit of 20, offset 20 ends at 40 and names 40 as the next offset;
  // offset 40 ends at 60, which is past the total, and gives null.
  const end = offset + limit
  return memoryRelationshipsSchema.parse({
    source: describeDocument(source),
    items: wanted
      .slice(offset, end)
      .map(({ document, directions }) => ({ ...describeDocument(document), directions })),
    total: wanted.length,
    nextOffset: end < wanted.length ? end : null,
    unresolvedOutgoingCount: unresolvedOutgoingLinks.length,
    unresolvedOutgoingLinks: unresolvedOutgoingLinks.slice(0, 50),
  })
}

function describeDocument({ id, title, kind, path, revision }: MemoryDocument) {
  return { documentId: id, title, kind, path, revision }
}
