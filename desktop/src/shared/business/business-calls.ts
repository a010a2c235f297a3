// The bridge's request members for the market rules and the business assistant.

export interface BusinessCalls {
  getMarketCompliance(): unknown;
  preflightMarketComplianceImport(): unknown;
  commitMarketComplianceImport(request: unknown): unknown;
  setMarketComplianceRuleStatus(request: unknown): unknown;
  rollbackMarketComplianceImport(request: unknown): unknown;
  exportMarketCompliance(): unknown;
  getBusinessAssistantDashboard(request: unknown): unknown;
  analyzeBusinessTranslation(request: unknown): unknown;
}
