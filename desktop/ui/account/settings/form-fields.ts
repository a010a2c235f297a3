// The fields of the settings form that simply hold one key each. One table fills them and reads them back.
import type { OutputMode, Settings } from '../../../src/shared/host/settings.ts';
import type { PublicChatSettings } from '../../../src/shared/public-chat/public-chat-settings.ts';
import { setValue } from '../../dom/update.ts';
import type { UiElements } from '../../state/elements/ui-elements.ts';
import { selectedOutputMode } from '../../state/form-readers.ts';

interface Field<Value> {
  write(value: Value): void;
  /** Gives `saved` when the control holds nothing usable. */
  read(saved: Value): Value;
}

export function chooseOutputMode({ outputModeChoices }: Pick<UiElements, 'outputModeChoices'>, mode: OutputMode): void {
  for (const radio of outputModeChoices) radio.checked = radio.value === mode;
}

const text = (input: HTMLInputElement | HTMLTextAreaElement): Field<string> => ({
  write: (value) => setValue(input, value),
  read: () => input.value,
});

const flag = (box: HTMLInputElement): Field<boolean> => ({
  write: (value) => void (box.checked = value),
  read: () => box.checked,
});

const number = (input: HTMLInputElement | HTMLSelectElement): Field<number> => ({
  write: (value) => setValue(input, String(value)),
  read: (saved) => (input.value.trim() && Number.isFinite(Number(input.value)) ? Number(input.value) : saved),
});

/** The select's options are the allowed values. */
const choice = <Value extends string>(select: HTMLSelectElement): Field<Value> => ({
  write: (value) => setValue(select, value),
  read: (saved) => (select.value as Value) || saved,
});

/** A saved rate may lie between the steps that the select offers. */
const rate = (select: HTMLSelectElement): Field<number> => ({
  write(value) {
    const offered = Array.from(select.options).find((option) => Number(option.value) === value);
    (offered ?? select.appendChild(new Option(`${value}×`, String(value)))).selected = true;
  },
  read: number(select).read,
});

const offers = (select: HTMLSelectElement, id: string) => Array.from(select.options).some(({ value }) => value === id);

/**
 * The empty id is the system's default. One that is unplugged cannot be shown, but stays chosen: the streaming software
 * listens to that output and to no other, and the seller is told before another microphone takes its place.
 */
const device = (select: HTMLSelectElement): Field<string> => ({
  write: (id) => setValue(select, offers(select, id) ? id : ''),
  read: (saved) => select.value || (offers(select, saved) ? '' : saved),
});

/** Keys without a field stay as saved, and so does the order of the keys. */
function group<Block extends object>(fields: { readonly [Key in keyof Block]?: Field<Block[Key]> }): Field<Block> {
  const keys = Object.keys(fields) as (keyof Block)[];
  return {
    write: (block) => keys.forEach((key) => fields[key]!.write(block[key])),
    read: (saved) => ({ ...saved, ...Object.fromEntries(keys.map((key) => [key, fields[key]!.read(saved[key])])) }),
  };
}

const publicChatFields = (elements: UiElements) =>
  group<PublicChatSettings>({
    enabled: flag(elements.publicChatEnabled),
    autoReplyEnabled: flag(elements.publicChatAutoReplyEnabled),
    channel: text(elements.publicChatChannel),
    cooldownSeconds: number(elements.publicChatCooldown),
    viewerCooldownSeconds: number(elements.publicChatViewerCooldown),
    perMinuteLimit: number(elements.publicChatMinuteLimit),
    answers: group<PublicChatSettings['answers']>({
      order: text(elements.publicChatAnswerOrder),
      shipping: text(elements.publicChatAnswerShipping),
      size: text(elements.publicChatAnswerSize),
      stock: text(elements.publicChatAnswerStock),
      price: text(elements.publicChatAnswerPrice),
      origin: text(elements.publicChatAnswerOrigin),
      product: text(elements.publicChatAnswerProduct),
      model: text(elements.publicChatAnswerModel),
      color: text(elements.publicChatAnswerColor),
      material: text(elements.publicChatAnswerMaterial),
      function: text(elements.publicChatAnswerFunction),
      use: text(elements.publicChatAnswerUse),
      packaging: text(elements.publicChatAnswerPackaging),
    }),
  });

export function createFormFields(elements: UiElements) {
  return {
    common: group<Settings>({
      apiSource: choice(elements.apiSource),
      targetLanguage: choice(elements.language),
      microphoneId: device(elements.microphone),
      outputDeviceId: device(elements.output),
      outputMode: { write: (mode) => chooseOutputMode(elements, mode), read: () => selectedOutputMode(elements) },
      speechRate: rate(elements.rate),
      liveMixEnabled: flag(elements.liveMixEnabled),
      sourceVolume: number(elements.sourceVolume),
      translatedVolume: number(elements.translatedVolume),
      presenterStyle: choice(elements.presenterStyle),
      customStyle: text(elements.customStyle),
      subtitleDisplayMode: choice(elements.subtitleDisplayMode),
      businessMarket: choice(elements.businessMarket),
      memoryScope: group<Settings['memoryScope']>({
        shop: text(elements.memoryScopeShop),
        product: text(elements.memoryScopeProduct),
        presenter: text(elements.memoryScopePresenter),
        activity: text(elements.memoryScopeActivity),
      }),
      publicChat: publicChatFields(elements),
    }),
    /** On the platform source these stay as saved. */
    ownKeys: group<Settings>({
      connectionMode: choice(elements.connectionMode),
      proxyBaseUrl: text(elements.proxy),
      provider: choice(elements.provider),
    }),
  };
}
