// Stands in for the release tooling, which is not built yet: a start that asks for one of its modes is refused.

const BLIND_TEST_VARIABLES = [
  'MORVIK_H1_BLIND_TEST_RUN_ID',
  'MORVIK_H1_EXPECTED_SOURCE_INVENTORY_SHA256',
  'MORVIK_H1_EXPECTED_RUNTIME_ARTIFACT_SHA256',
];

/**
 * Starting normally instead would use the seller's real data, and produce none of the evidence that the caller expects.
 */
export function refuseReleaseTests(environment: NodeJS.ProcessEnv): void {
  const asked = BLIND_TEST_VARIABLES.filter((variable) => environment[variable]?.trim());
  if (asked.length > 0) throw new Error(`此版本尚未包含发布测试模式，已停止启动：${asked.join('、')}`);
}

export const unbuiltQaRequests = {
  // Every start asks for the freeze. No blind test can be running, because a start with its variables is refused.
  freezeBlindTestSegment: () => ({ enabled: false }),
};
