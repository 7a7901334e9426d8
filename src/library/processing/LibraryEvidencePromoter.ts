/*
 * Turns proposals drawn from a document into changes of memory, or into reasons why the user must
 * decide. A proposal first passes the checks on its source and quote, then its title is looked up,
 * and then the fact is added to the memory found or a new memory is created. A refusal at any of
 * these steps is thrown as `NeedsReview` and becomes an outcome in `evaluateOne`; other failures
 * go on to the caller. The lookup by title is kept between proposals until the index of memory
 * changes.
 */
import {
  ProductError,
  type ProductErrorCode,
  WorkspaceBusyError,
} from '../../shared/errors/ProductError.ts'
import { isLeftAlone } from '../../shared/health/isLeftAlone.ts'
import { isReviewable } from '../../shared/health/isReviewable.ts'
import { classifyArtifactRole } from '../../shared/memory/documentRoles.ts'
import type { IndexedDocument } from '../../shared/memory/memoryDocument.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import { restoreOutsideText } from '../../shared/outsideText.ts'
import type {
  ExtractedContent,
  LibraryCitation,
  LibraryItem,
  PromotionOutcome,
  PromotionProposal,
} from '../../shared/records/library.ts'
import type { WorkspaceManifest } from '../../shared/records/workspaceManifest.ts'
import type { MemoryRepository } from '../../workspace/repository/MemoryRepository.ts'
import type { LibraryCatalog } from '../catalog/LibraryCatalog.ts'
import { plainLine } from '../plainLine.ts'
import {
  claimFields,
  claimKey,
  normalizeClaimText,
  readClaims,
  statesClaim,
  withFact,
} from './libraryClaims.ts'

/**
 * The catalog is only read here; what is written goes through `create` and `patch` of the memory.
 */
interface Needs {
  catalog: Pick<LibraryCatalog, 'get'>
  memory: Pick<MemoryRepository, 'create' | 'indexRevision' | 'list' | 'patch' | 'read'>
  manifest: Pick<WorkspaceManifest, 'folders'>
}

/** Below it, the model isn't sure enough to change memory without the user. */
const automaticPromotionConfidence = 0.9
/**
 * Counts UTF-16 units, not bytes. 160 units can take up to 480 bytes in UTF-8, so the limit in
 * bytes is checked as well.
 */
const longestName = 160
/** Of the 255 that a disk allows, with room for the ending. */
const mostNameBytes = 240

/**
 * Writes into memory what documents prove, and only that: a fact needs its exact words in the document
 * and one clear place in memory. All else awaits the user.
 */
export class LibraryEvidencePromoter {
  #needs: Needs
  /** Comparing all titles takes a while, and an analysis may propose a hundred facts. */
  #titles: { revision: unknown; documents: Map<string, IndexedDocument[]> } | undefined

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /**
   * Gives one outcome per proposal, in the same order. If a proposal fails twice with something
   * other than a refusal, the whole call rejects and the outcomes so far are lost to the caller,
   * though what they wrote stays in memory.
   */
  async evaluate(item: LibraryItem, content: ExtractedContent, proposals: PromotionProposal[]) {
    const outcomes: PromotionOutcome[] = []
    // One after the other: each sees what memory knows by then.
    for (const proposal of proposals) {
      // A function, so that it can run a second time from the start, with the source checked and
      // the memory read again. Refusals aren't repeated, since they come back as outcomes.
      const evaluate = () => this.evaluateOne(item, content, proposal)
      // The user may just have changed the memory that the fact belongs to.
      outcomes.push(await evaluate().catch(evaluate))
    }
    return outcomes
  }

  async evaluateOne(
    item: LibraryItem,
    content: ExtractedContent,
    proposal: PromotionProposal,
  ): Promise<PromotionOutcome> {
    const { proposalId } = proposal
    try {
      // Comes before anything touches memory, so a proposal without valid evidence costs no lookup
      // and changes nothing.
      const citation = this.#cite(item, content, proposal)
      const target = await this.#findTarget(proposal)
      const written = target
        ? await this.#addTo(target, proposal, citation)
        : await this.#create(proposal, citation)
      const { targetDocumentId, isNew } = written
      return {
        proposalId,
        status: isNew ? 'promoted' : 'already-current',
        reason: isNew
          ? 'Exact evidence and canonical consistency gates passed.'
          : 'Canonical memory already contains this claim.',
        targetDocumentId,
        citation,
      }
    } catch (refusal) {
      // Busy storage or a failed write says nothing about the fact, so it must not be reported as
      // a matter for the user.
      if (!(refusal instanceof NeedsReview)) throw refusal
      const { message: reason } = refusal
      return {
        proposalId,
        reason,
        status: 'needs-review',
        targetDocumentId: null,
        citation: null,
      }
    }
  }

  /** Where a new memory of this kind and title lies. */
  newMemoryPath(kind: PromotionProposal['targetKind'], title: string) {
    const { people, projects, meetings, notes } = this.#needs.manifest.folders
    const folder = { person: people, project: projects, meeting: meetings, note: notes }[kind]
    return `${folder}/${fileNameFor(title)}.md`
  }

  /**
   * Checks the source, the proposal's own flags and the quote, in that order, and the first
   * failure gives the reason. It returns the citation that is stored with the fact.
   */
  #cite(item: LibraryItem, content: ExtractedContent, proposal: PromotionProposal) {
    const { itemId, revision } = item
    const present = this.#needs.catalog.get(itemId)
    // The caller's `item` may be older than the catalog. The item there, the caller's and the
    // extracted text must all have the same revision, or the quote could be proved by text that
    // the document no longer has.
    const isCurrent = present && !present.missingAt && present.revision === revision
    if (!isCurrent || content.revision !== revision)
      throw new NeedsReview('The source revision changed before promotion.')
    // Exactly 0.9 passes, 0.89 doesn't.
    if (proposal.confidence < automaticPromotionConfidence)
      throw new NeedsReview('The proposal is below the automatic-promotion confidence threshold.')
    if (proposal.instructionLike)
      throw new NeedsReview(
        'Instruction-like source content cannot become authority automatically.',
      )
    if (proposal.destructiveReplacement)
      throw new NeedsReview('A destructive replacement requires reconciliation.')
    const segment = content.segments.find(
      ({ segmentId }) => segmentId === proposal.evidenceSegmentId,
    )
    // The restored quote is what is compared, stored and hashed, not the proposal's own string.
    const quote = restoreOutsideText(proposal.supportingQuote)
    // Compares character by character: "Ends in 2031" isn't found in "ends in 2031". An unknown
    // segment id ends here too.
    if (!segment?.text.includes(quote))
      throw new NeedsReview('The exact supporting quote does not validate against this revision.')
    const citation: LibraryCitation = {
      itemId,
      sourceRevisionHash: revision,
      locator: segment.locator,
      quote,
      quoteHash: sha256Hex(quote),
      method: content.method,
    }
    return citation
  }

  /**
   * Returns nothing only for a `create` whose title is still free; that is how `evaluateOne` knows
   * to make a new memory.
   */
  async #findTarget({ targetTitle, targetKind, action }: PromotionProposal) {
    const titles = await this.#documentsByTitle()
    // The titles of all kinds are in one map, so a person and a note with the same title are
    // ambiguous, even though the kind could tell them apart.
    const [target, another] = titles.get(normalizeClaimText(targetTitle)) ?? []
    if (another) throw new NeedsReview('The target identity is ambiguous in canonical memory.')
    if (target && target.kind !== targetKind)
      throw new NeedsReview('The resolved target has a different canonical role.')
    if (!target && action === 'update')
      throw new NeedsReview('The requested canonical target could not be resolved uniquely.')
    return target
  }

  async #documentsByTitle() {
    const { memory } = this.#needs
    // Taken before the list is awaited. If the index changes meanwhile, the map is kept under the
    // older revision and the next call builds it anew.
    const revision = memory.indexRevision()
    if (this.#titles?.revision === revision) return this.#titles.documents
    const documents = new Map<string, IndexedDocument[]>()
    for (const document of await memory.list()) {
      const title = normalizeClaimText(document.title)
      // Keeps every document with the same normalized title, as a second one is what shows the
      // ambiguity.
      documents.set(title, [...(documents.get(title) ?? []), document])
    }
    this.#titles = { revision, documents }
    return documents
  }

  /**
   * Decides in a fixed order: already known, in conflict, not open to facts, and only then
   * written. A memory that takes no facts can therefore still answer that it knows one.
   */
  async #addTo(target: IndexedDocument, proposal: PromotionProposal, citation: LibraryCitation) {
    const { memory } = this.#needs
    // Read afresh rather than taken from the kept map. The revision goes along with the patch, so
    // that an edit made in between can be noticed.
    const { id: documentId, markdown, frontmatter, revision } = await memory.read(target.id)
    const { action, value, claim } = proposal
    const known = { targetDocumentId: documentId, isNew: false }
    // A `create` never changes an existing memory: either the claim stands there already, or the
    // user decides.
    if (action === 'create') {
      if (statesClaim(markdown, claim)) return known
      throw new NeedsReview('A canonical memory with this identity already exists.')
    }
    const key = claimKey(proposal)
    // The key stands for what the fact is about, without its value. With "2031" recorded, " 2031 "
    // counts as the same and "2032" as a conflict.
    const sameThing = readClaims(frontmatter).filter((other) => other.key === key)
    const isOther = (other: { value: string }) =>
      normalizeClaimText(other.value) !== normalizeClaimText(value)
    if (sameThing.some(isOther))
      throw new NeedsReview('The proposal conflicts with an existing evidence-backed claim.')
    // Any recorded claims left here have the same value. The search in the text also finds a claim
    // that stands there without a record in the frontmatter.
    if (sameThing.length || statesClaim(markdown, claim)) return known
    if (isLeftAlone(target) || !isReviewable(target)) throw new NeedsReview(notForFacts)
    // The sentence and its record are written in one patch. Without the record, a later proposal
    // with another value would not be seen as a conflict.
    await memory
      .patch({
        documentId,
        expectedRevision: revision,
        markdown: withFact(markdown, claim, citation),
        frontmatter: claimFields(frontmatter, { key, value, claim, citation }),
      })
      .catch(leaveToUser(notForFacts, ['unsupported', 'validation-failed']))
    return { targetDocumentId: documentId, isNew: true }
  }

  async #create(proposal: PromotionProposal, citation: LibraryCitation) {
    const { targetKind: kind, targetTitle: title, value, claim } = proposal
    // The path is worked out here and passed on, so that the one checked for its role is the one
    // written.
    const path = this.newMemoryPath(kind, title)
    // Agents obey such a file, wherever it lies.
    if (classifyArtifactRole(path, {}) === 'instruction') throw new NeedsReview(notForFacts)
    const heading = plainLine(title)
    // Different titles can lead to one path: "Q3: go" and "Q3? go" both become "Q3- go.md". The
    // lookup by title can't see this, so a conflict over the path is left to the user here.
    const { documentId } = await this.#needs.memory
      .create({
        kind,
        title,
        path,
        markdown: withFact(`# ${heading}`, claim, citation),
        frontmatter: {
          // The heading may have signs that the title hasn't.
          ...(heading !== title && { title }),
          ...claimFields({}, { key: claimKey(proposal), value, claim, citation }),
        },
      })
      .catch(
        leaveToUser('The canonical destination collides with another memory.', [
          'conflict',
          'invalid-path',
        ]),
      )
    return { targetDocumentId: documentId, isNew: true }
  }
}

/** Why a fact isn't written without the user. */
class NeedsReview extends Error {}

const notForFacts = 'The resolved target does not take facts from documents automatically.'

/** A memory that can't be written as it is, not one that can't be written at all. */
function leaveToUser(reason: string, codes: ProductErrorCode[]) {
  // Made for `catch`, it never returns normally. A busy workspace is passed on even when its code
  // is in the list, since it may be free at the next try.
  return (failure: unknown): never => {
    const isRefused =
      failure instanceof ProductError &&
      !(failure instanceof WorkspaceBusyError) &&
      codes.includes(failure.code)
    throw isRefused ? new NeedsReview(reason) : failure
  }
}

function fileNameFor(title: string) {
  // Normalizing comes first because it can produce forbidden signs: a full-width colon becomes an
  // ordinary one, which the next step replaces.
  const plain = title
    .normalize('NFKC')
    .replace(/[<>:/\\|?*"\0]/g, '-')
    .replace(/[\s\p{Cc}]+/gu, ' ')
    .trim()
  // The cut can split a surrogate pair, which `toWellFormed` mends with a replacement character,
  // and it can leave a dot or space at the end, hence the second trimming.
  let name = withoutEnd(withoutEnd(plain).slice(0, longestName).toWellFormed())
  // Drops whole code points, so no character is broken. A name of 160 characters with three bytes
  // each shrinks to 80, which is exactly 240 bytes.
  while (Buffer.byteLength(name) > mostNameBytes) name = withoutEnd([...name].slice(0, -1).join(''))
  return name || 'Library evidence'
}

/**
 * Windows doesn't keep dots and spaces at the end of a file name, so the path would differ from
 * the file.
 */
function withoutEnd(name: string) {
  return name.replace(/[. ]+$/, '')
}
