// The rows of the candidates and of the evidence behind them. The caller holds the transaction.
import type { Database } from '../../../base/sqlite.ts';
import type {
  CandidateStatus,
  EvidenceKind,
  MemoryCandidate,
  MemoryTerm,
} from '../../../shared/memory/memory-types.ts';
import {
  HAS_KEY,
  insertOrUpdate,
  keyColumns,
  TERM_COLUMNS,
  termColumns,
  termOf,
  type TermRow,
} from './term-columns.ts';

const EVIDENCE_COLUMNS = ['evidence_kind', 'evidence_excerpt', 'source_reference'];
const COLUMNS = [...TERM_COLUMNS, ...EVIDENCE_COLUMNS, 'status', 'memory_id', 'created_at', 'resolved_at'];

type CandidateRow = TermRow & {
  id: string;
  status: CandidateStatus;
  evidence_kind: EvidenceKind;
  evidence_excerpt: string;
  source_reference: string;
  memory_id: string | null;
  created_at: string;
  resolved_at: string | null;
};

/** The order of the keys is that of an export. */
const candidateOf = (row: CandidateRow): MemoryCandidate => ({
  id: row.id,
  ...termOf(row, {}),
  status: row.status,
  evidenceKind: row.evidence_kind,
  evidenceExcerpt: row.evidence_excerpt,
  sourceReference: row.source_reference,
  memoryId: row.memory_id,
  createdAt: row.created_at,
  resolvedAt: row.resolved_at,
});

const rowOf = (candidate: MemoryCandidate): CandidateRow => ({
  id: candidate.id,
  ...termColumns(candidate),
  status: candidate.status,
  evidence_kind: candidate.evidenceKind,
  evidence_excerpt: candidate.evidenceExcerpt,
  source_reference: candidate.sourceReference,
  memory_id: candidate.memoryId,
  created_at: candidate.createdAt,
  resolved_at: candidate.resolvedAt,
});

export function createCandidateTable(database: Database) {
  const select = (rest: string) => database.statement<CandidateRow>(`SELECT * FROM memory_candidates ${rest}`);
  const pendingById = select("WHERE status = 'pending' AND id = ?");
  const pendingByKey = select(`WHERE status = 'pending' AND ${HAS_KEY}`);
  const newestFirst = select(
    'WHERE :status IS NULL OR status = :status ORDER BY created_at DESC, id DESC LIMIT :limit',
  );
  const pending = database.statement<{ count: number }>(
    "SELECT count(*) AS count FROM memory_candidates WHERE status = 'pending'",
  );
  const save = database.statement(insertOrUpdate('memory_candidates', COLUMNS));
  const insertEvidence = database.statement(
    `INSERT INTO memory_evidence (candidate_id, ${EVIDENCE_COLUMNS.join(', ')}, created_at) VALUES (?, ?, ?, ?, ?)`,
  );
  const linkEvidence = database.statement('UPDATE memory_evidence SET memory_id = ? WHERE candidate_id = ?');
  const deleteEvidence = database.statement('DELETE FROM memory_evidence WHERE memory_id = ?');
  // What a running session will suggest at its end is evidence that has no candidate yet.
  const expect = database.statement(`
    INSERT INTO memory_evidence (evidence_kind, source_reference, evidence_excerpt, created_at)
    VALUES ('live-correction', ?, ?, ?)`);
  const expected = database.statement<{ row: number; id: string; suggestion: string }>(`
    SELECT id AS row, source_reference AS id, evidence_excerpt AS suggestion FROM memory_evidence
    WHERE evidence_kind = 'live-correction' ORDER BY memory_evidence.id DESC LIMIT ?`);
  const suggestedAfter = database.statement(`
    SELECT 1 FROM memory_evidence AS evidence JOIN memory_candidates AS candidate ON candidate.id = candidate_id
    WHERE evidence.id > :row AND ${HAS_KEY}`);
  const expectNoMore = database.statement(
    "DELETE FROM memory_evidence WHERE evidence_kind = 'live-correction' AND source_reference = ?",
  );
  const unlink = database.statement('UPDATE memory_candidates SET memory_id = NULL WHERE memory_id = ?');

  return {
    findPending: (id: string) => pendingById.all(id).map(candidateOf).at(0),
    pendingDuplicateFor: (term: MemoryTerm) => pendingByKey.all(keyColumns(term)).map(candidateOf).at(0),
    /** Newest first; null lists every status. */
    list: (status: CandidateStatus | null, limit: number) => newestFirst.all({ status, limit }).map(candidateOf),
    countPending: () => pending.get()!.count,
    /** Writes the candidate, and one more row of evidence for it. */
    suggest(candidate: MemoryCandidate, at: string): void {
      const { id, evidenceKind, evidenceExcerpt, sourceReference } = candidate;
      save.run(rowOf(candidate));
      insertEvidence.run(id, evidenceKind, evidenceExcerpt, sourceReference, at);
    },
    /** Keeps the text of a suggestion for the start after a crash. A later one with the same id replaces it. */
    expect(id: string, suggestion: string, at: string): void {
      expectNoMore.run(id);
      expect.run(id, suggestion, at);
    },
    expectNoMore: (id: string) => void expectNoMore.run(id),
    /** The latest first. */
    expected: (limit: number) => expected.all(limit),
    /** Whether the same term was suggested after this row of evidence, also when the seller has decided on that since. */
    suggestedSince: (term: MemoryTerm, row: number) => suggestedAfter.get({ ...keyColumns(term), row }) !== undefined,
    /** From its approval on, a candidate's evidence also belongs to the entry. */
    resolve(candidate: MemoryCandidate): void {
      save.run(rowOf(candidate));
      linkEvidence.run(candidate.memoryId, candidate.id);
    },
    /** The candidates that led to the entry stay. */
    forgetEntry(memoryId: string): void {
      deleteEvidence.run(memoryId);
      unlink.run(memoryId);
    },
    clear: () => database.exec('DELETE FROM memory_evidence; DELETE FROM memory_candidates'),
  };
}

export type CandidateTable = ReturnType<typeof createCandidateTable>;
