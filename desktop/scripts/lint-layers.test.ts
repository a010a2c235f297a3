/*
 * Checks the layer rules as pure functions of a path and a name, so the paths in the tables need
 * not exist. Each row becomes a test of its own, whose title states the expected verdict. A
 * verdict of `true` means that the rule returns null; the wording of a refusal is not compared.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { importRefusal, nameRefusal } from './lint-layers.ts';

/**
 * Each row holds the importing file, the import as written there, and whether it is allowed.
 * Relative sources are resolved against the file's folder: `./control/pause.ts` in
 * `desktop/ui/session/start.ts` becomes `desktop/ui/session/control/pause.ts`. That lies inside
 * the importer's own folder, yet it is refused, because the higher layers are tested before the
 * allowed ones. `as const` keeps every row a tuple, so that the loop gets strings and a boolean.
 */
const imports = [
  ['desktop/src/shared/text.ts', 'node:crypto', false],
  ['desktop/src/shared/text.ts', '../base/redaction.ts', false],
  ['desktop/src/base/redaction.ts', '../shared/text.ts', true],
  ['desktop/src/membership/platform-route/quote.ts', '../../providers/provider-gateway.ts', false],
  ['desktop/src/membership/lease.ts', './platform/client.ts', true],
  ['desktop/src/membership/lease.ts', '../host/main.ts', false],
  ['desktop/src/host/main.ts', '../providers/provider-gateway.ts', true],
  ['desktop/src/host/main.ts', '../platform/platform.ts', true],
  ['desktop/src/host/main.ts', '../platform/chromium/platform.ts', false],
  ['desktop/src/host/main.ts', 'electron', false],
  ['desktop/src/host/main.ts', '../../../stand-ins/membership/server.ts', false],
  ['desktop/src/host/main.ts', '../shared/testing/manual-clock.ts', false],
  ['desktop/src/host/main.test.ts', '../../../stand-ins/membership/server.ts', true],
  ['stand-ins/speech/client/services.ts', '../../../desktop/ui/session/provider-events/provider-event.ts', true],
  ['stand-ins/speech/client/services.ts', '../../../desktop/ui/session/start.ts', false],
  ['desktop/ui/audio/upload/pcm-ingress.ts', '../../session/session-policy.ts', false],
  ['desktop/ui/overlay.ts', '../src/host/main.ts', false],
  ['desktop/ui/session/start.ts', '../audio/pcm16.ts', true],
  ['desktop/ui/session/start.ts', './control/pause.ts', false],
  ['desktop/ui/workbench/frame.ts', '../session/control/pause.ts', false],
  ['desktop/ui/session/control/pause.ts', '../start.ts', true],
  ['desktop/ui/session/control/pause.ts', '../../workbench/frame.ts', true],
  ['desktop/ui/session/control/pause.ts', '../../shell/screens.ts', false],
  ['desktop/ui/shell/screens.ts', '../session/control/pause.ts', true],
  ['desktop/ui/workbench/frame.ts', '../shell/screens.ts', false],
  ['desktop/ui/shell/screens.ts', '../startup/wiring.ts', false],
  ['desktop/ui/shell/screens.ts', '../caption/caption-view.ts', false],
  ['desktop/ui/startup/wiring.ts', '../shell/screens.ts', true],
  ['desktop/ui/unlisted/panel.ts', '../shell/screens.ts', false],
  ['desktop/src/base/sqlite.ts', 'node:sqlite', true],
  ['desktop/src/memory/store.ts', 'node:sqlite', false],
] as const;
for (const [file, source, allowed] of imports)
  test(`${file} ${allowed ? 'may' : 'may not'} import ${source}`, () =>
    assert.equal(importRefusal(file, source) === null, allowed));

/**
 * The bridge's name depends on the place: page entries and the bridges may use it, other page code
 * may not. `innerHTML` is refused even in an entry such as `overlay.ts`, and only test code is
 * exempt.
 */
const names = [
  ['desktop/ui/overlay.ts', 'morvikHost', true],
  ['desktop/ui/startup/wiring.ts', 'morvikHost', true],
  ['desktop/ui/bridges/host-bridge.ts', 'morvikHost', true],
  ['desktop/ui/shell/screens.ts', 'morvikHost', false],
  ['desktop/ui/overlay.ts', 'innerHTML', false],
  ['desktop/ui/shell/screens.test.ts', 'innerHTML', true],
] as const;
for (const [file, name, allowed] of names)
  test(`${file} ${allowed ? 'may' : 'may not'} name ${name}`, () =>
    assert.equal(nameRefusal(file, name) === null, allowed));
