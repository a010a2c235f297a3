// The bridge's members for the dashboard and for the check of a translation. Both are allowed during a session.
import type { Log } from '../../base/log.ts';
import type { BridgeHandlers } from '../../shared/bridge/bridge-sides.ts';
import { ANALYSIS_PROVENANCES } from '../../shared/business/translation-analysis.ts';
import { plainString } from '../../shared/text.ts';
import { fieldsOf } from '../../shared/unchecked.ts';
import { isOneOf, textOf } from '../../shared/values.ts';
import type { BusinessAnalysis } from '../checks/final-analysis.ts';
import { businessAssistantDashboard, type DashboardPorts } from './dashboard.ts';

interface AssistantPorts extends DashboardPorts {
  readonly analysis: BusinessAnalysis;
  readonly log: Log;
}

/**
 * Turns a missing or odd value into text before the limit applies, so the caller has only
 * emptiness left to test.
 */
const boundedText = (value: unknown) => plainString(textOf(value), 10_000);

export function createBusinessAssistantHandlers(ports: AssistantPorts) {
  return {
    // The request may be absent. The market is then undefined, which gives the neutral tone.
    getBusinessAssistantDashboard: (request) => businessAssistantDashboard(ports, request?.market),

    analyzeBusinessTranslation(request) {
      // Everything except the two texts travels on as options, including the provenance, which
      // later decides how an unclear product is treated.
      const { sourceText, translatedText, ...options } = fieldsOf(request);
      // The analysis treats each provenance other than a live event as a written reply. An unknown
      // value must stop here, or it would silently be judged as one.
      if (!isOneOf(options.provenance, ANALYSIS_PROVENANCES))
        throw new Error('业务检查只接受本场实时接口事件或公屏真实翻译预览');
      const source = boundedText(sourceText);
      const translation = boundedText(translatedText);
      if (!source || !translation) throw new Error('数值与风险检查需要同时提供主播原话和译文');

      const result = ports.analysis.buildBusinessTranslationAnalysis(source, translation, options);
      // The log gets verdicts and severities only. The texts, the rule matches and the product's
      // name stay out of it, and a new field here should keep to that.
      ports.log('business_assistant.translation_checked', {
        numericStatus: result.numeric.status,
        negationStatus: result.negation.status,
        sourceRiskSeverity: result.sourceRisk.severity,
        translationRiskSeverity: result.translationRisk.severity,
        speechGateStatus: result.speechGate.status,
        blockVoice: result.speechGate.blockVoice,
        automaticBlockApplied: result.automaticBlockApplied,
        marketOutcome: result.marketCompliance.overallOutcome,
        marketRisk: result.marketCompliance.overallRisk,
        productReferenceStatus: result.productReference.status,
      });
      // The caller gets the full result even when the gate blocks. A block is a value to read, not
      // an error.
      return result;
    },
  } satisfies Partial<BridgeHandlers>;
}
