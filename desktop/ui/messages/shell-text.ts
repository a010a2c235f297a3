// The fixed copy of the shell's frame, widgets and screens. A function only inserts its value, unchanged.

export const SHELL_TEXT = {
  // Frame and common words
  brand: '汀帆同传',
  home: '翻译台',
  settings: '设置',
  account: '我的',
  help: '帮助',
  topup: '充值',
  back: '返回',
  close: '关闭',
  cancel: '取消',

  // Service and billing
  platformBalance: '平台余额',
  platformService: '平台服务',
  byokSource: '自备接口',
  serviceSource: '服务来源',
  changeServiceSource: '选择服务来源',
  service: '翻译服务',
  changeService: '选择翻译服务',
  byokBilling: '自备接口的费用由服务商结算，按实际用量收费，不扣平台余额。',
  platformWalletNote: '平台余额用于平台服务；会员有效不会自动增加余额。',
  // 有声 narrows the count to directions with a voice, so languages that only get subtitles must not
  // be in the number passed.
  languageCount: (count: number) => `共 ${count} 种有声翻译方向`,

  // Starting a session
  localSkip: '先进入本机翻译',
  localSkipNote: '直播软件可以稍后接入。本机翻译仍按实际用量计费。',
  localSkipFreeNote: '直播软件可以稍后接入。',

  // Devices and pickers
  microphone: '麦克风',
  microphoneLevel: '麦克风音量',
  liveSoftware: '直播软件',
  subtitle: '字幕窗',
  recheck: '重新检测',
  language: '翻译方向',
  voice: '使用声音',
  changeLanguage: '选择翻译方向',
  changeVoice: '选择声音',
  search: '搜索',
  noResults: '没有找到匹配的内容',
  preview: '试听',

  // Price
  pricePending: '费用以开场前确认的信息为准',

  // Live session
  live: '同传翻译中',
  originalOnly: '仅原声，没有翻译',
  held: '翻译已暂停',
  holdTranslation: '暂停翻译',
  resumeTranslation: '继续翻译',
  audienceCaughtUp: '观众已跟上',
  // The number goes in as it comes: 2.5 would read "观众慢 2.5 秒", so any rounding has to happen
  // before the call.
  audienceBehind: (seconds: number) => `观众慢 ${seconds} 秒`,
  // Begins exactly like audienceBehind and adds the advice to slow down: 12 gives "观众慢 12 秒 ·
  // 说慢一点".
  audienceSlowDown: (seconds: number) => `观众慢 ${seconds} 秒 · 说慢一点`,
  audienceHearsNothing: '观众现在听不到译音',
  audienceGetsNothing: '观众收不到新的翻译',
  heldNote: '现在说的话不会翻译，已说完的句子会继续译完。',
  heldNoteMixed: '现在说的话不会翻译，但观众仍听得到你的原声。',
  restored: '已恢复，翻译继续',
  // 以上 makes the number a lower bound in this and the next two texts: 5 means five seconds or
  // more, so a delay that was rounded up would overstate it.
  slowUpload: (seconds: number) => `网络上传太慢，译文晚 ${seconds} 秒以上。请检查网络和 VPN`,
  // Names two possible causes, the network and a busy service, so it fits where slowUpload would
  // claim too much.
  slowTranslation: (seconds: number) => `译文晚 ${seconds} 秒以上：网络太慢或翻译服务太忙。请检查网络和 VPN`,
  // The one text of the three that leaves the network out: its remedy is to close programs.
  slowComputer: (seconds: number) => `电脑太忙，译文晚 ${seconds} 秒以上。请关掉不用的程序`,
  elapsed: '本场时长',
  spent: '本场花费',
  remaining: '剩余余额',
  waitingCaption: '准备好了，开始说话吧',
  waitingCaptionNote: '你的原话和译文会显示在这里',
  translation: '译文',
  correction: '译得不对？加个专用词',
  correctionTitle: '纠正这句话',
  correctionNote: '用于后续翻译，已经播出的内容不会改变。',
  correctionWord: '原话里请只留下译错的词，如品牌名，后面的句子才用得上。',

  // Terms
  termSource: '原文词或原话',
  termTarget: '已确认的译法',
  termHelp: '填写你已确认的品牌名、人名或专业译法。',
  // The name lands in the middle of a sentence, so it must be readable Chinese such as 英语; a
  // language code would be shown as it is.
  termLanguage: (language: string) => `只用于翻译成${language}。加别的语言请先换翻译方向。`,
  // Quotes the label in termTarget, and 上一格 relies on the field for the original word standing
  // just before it. Renaming the label or reordering the fields makes this text wrong.
  termInChinese: (language: string) => `“已确认的译法”要填${language}，不能填中文。中文听错了字，请在上一格改对。`,
  persistTerm: '下播后到“设置”的“专用词”里确认，下一场才继续用；涉及数字和承诺的，只在本场有效。',
  save: '保存',
  delete: '删除',
  edit: '修改',
  addTerm: '添加专用词',
  terms: '专用词',
  termsNote:
    '翻译时优先采用，识别中文时也更容易把品牌名的字写对。像“蓝莓面霜”这种本身有意思的词，后面可能被直译；品牌名建议用带品牌的全称（如“极光蓝莓面霜”）录入，直播时也说全称，译名会稳定得多。',
  termsEmpty: '还没有专用词',
  termsElsewhere: '专用词只保存在录入它的电脑上。在别的电脑上录过的，请联系客服搬到这台。',
  termsAllUsed: '下一场会用到这些专用词。',
  termsNoneUsed: '下一场不会用到这些专用词，原因写在每条下面；需要帮助时请联系客服。',
  // Takes two separate counts, not a total: of 10 terms with 7 in use, the call is termsUsed(7,
  // 3). For the two extremes there are termsAllUsed and termsNoneUsed, which avoid a "0 条".
  termsUsed: (used: number, unused: number) => `下一场会用到 ${used} 条，另外 ${unused} 条不会用到，原因写在每条下面。`,
  // This is the reason that termsUsed and termsNoneUsed promise below each term. It ends the
  // sentence, so an empty reason would leave a bare colon.
  termUnused: (reason: string) => `下一场不会用到：${reason}`,
  termSearch: '搜索专用词',
  deleteTerm: '删除这条专用词？',
  liveCommercePhrases: '内置带货常用说法',
  liveCommercePhrasesNote:
    '翻译成英语时，按英语主播的说法翻常见带货话，如“家人们”→ Everyone、“拍一发一”→ you get exactly what you order。自己录的同名专用词优先；停止翻译后才能修改。',
  liveCommercePhrasesList: '查看全部 6 条',

  // Frequent questions
  faq: '常见问答',
  faqNote:
    '直播中观众问到时，在翻译台点“常见问答”就能看到你写好的中文回答，照着说即可，不会自动发出去。只保存在这台电脑。',
  faqAdd: '添加问答',
  // The limit is passed in so that this text holds no number of its own that could drift from the
  // one enforced.
  faqFull: (limit: number) => `最多保存 ${limit} 条，已经满了。请先删除不用的，再添加。`,
  faqQuestion: '观众常问的问题',
  faqQuestionHint: '例：多久发货',
  faqAnswer: '你的中文回答',
  faqAnswerHint: '例：下单后 48 小时内发货',
  faqDelete: '删除这条问答？',
  faqEmpty: '还没有常见问答。常见的有：多久发货、包不包邮、尺码怎么选、怎么下单、能不能退换。',
  faqEmptyLive: '还没有常见问答，可以在“设置 → 常见问答”里添加。',
  faqPick: '点一个问题，照着这里的回答说。',

  // Pending terms
  pendingTerms: '停播后待确认',
  pendingTermsNote: '确认后成为专用词；下一场会不会用到，见下面的列表。',
  pendingTermsEmpty: '没有待确认的专用词',
  savedTerms: '已保存的专用词',
  approveTerm: '确认加入',
  rejectTerm: '不加入',
  // Takes the translation that is already saved and would be lost, not the pending one, so that
  // the seller can compare before confirming.
  replacesTerm: (translation: string) => `确认后会替换已保存的译法：${translation}`,
  highRiskTerm: '含数字或承诺，请核对后确认',
  highRiskConfirm: '我已核对数字、单位和承诺，确认译法准确',
  highRiskTitle: '核对这条专用词',

  // Public chat
  publicChat: '公屏翻译',
  chatEmpty: '等待观众评论',
  latest: '回到最新',
  chatHint: '观众评论翻成中文，只给你看',
  chatUnavailable: '公屏翻译即将开放',
  chatHandle: '你的 TikTok 号',
  chatHandleHelp: '例如 @yourname',
  connected: '已连接',
  disconnected: '未连接',

  // Session summary
  summary: '这场辛苦了',
  summaryStopped: '翻译已中断',
  summaryNote: '翻译已停止',
  settling: '费用核对中，稍后自动更新',
  confirmingStop: '正在确认本场已结束，稍后自动更新',
  recapSentences: '翻译',
  recapRecoveries: '断线自动恢复',
  recapReminders: '话术提醒',
  recapRemindersNote: '提醒过的说法，下次可以换一种讲法。',
  retrySettlement: '重试停止并刷新结算',
  retryStop: '重新确认',
  restart: '返回直播台',

  // Subtitle settings
  subtitleSettings: '字幕窗',
  subtitleSize: '字号',
  subtitlePosition: '位置',
  subtitleOriginal: '显示原话',
  subtitleVisible: '显示字幕窗',
  subtitleDraggable: '允许拖动字幕',
  subtitleDragHint: '打开后，按住字幕块或虚线框拖动，字幕外的区域仍可点击其他软件；关闭后，字幕区域也会穿透鼠标操作。',
  small: '小',
  medium: '中',
  large: '大',
  bottom: '下方',
  settingsSaved: '改动立即保存',
  settingsLocked: '翻译进行中，停止后可修改',

  // Voice output and routing
  routing: '直播软件接入',
  routingSteps: '查看接入步骤',
  routeTest: '检查声音接入',
  localPlaybackNote: '本机播放：直播软件采集汀帆的声音后，观众才听得到',
  defaultSpeakerVirtual:
    'Windows 默认扬声器是虚拟声卡，你听不到电脑里的其他声音；不需要的话，请在 Windows 声音设置里改回耳机或扬声器。',
  /** Behind that one, for whoever's voice follows the same default: it would leave the streaming software without a word. */
  defaultSpeakerHasVoice: '改之前，请先把译音输出选成这个虚拟声卡，否则观众可能听不到译音。',
  openSubtitle: '打开字幕窗',
  skipAudioSetup: '先用字幕',
  skipAudioSetupNote: '先进入直播台使用字幕，费用会在开始前确认。声音接入可稍后在设置中完成。',
  skipAudioSetupFreeNote: '先进入直播台使用字幕。声音接入可稍后在设置中完成。',
  subtitleOnly: '当前只显示字幕',
  enableVoice: '启用译音',
  enableVoiceNote: '下一场将输出译音；请按接入步骤设置直播软件，并确认观众能听见声音。',

  // Account and support
  login: '登录',
  logout: '退出登录',
  phone: '手机号',
  password: '密码',
  loginTitle: '欢迎使用汀帆同传',
  loginNote: '登录后，开始你的第一场翻译。',
  register: '注册账号',
  loginRequired: '请先登录',
  consumption: '消费记录',
  membership: '会员有效期',
  moreAccount: '更多账户选项',
  accountMoreNote: '账号资料、到期提醒、客服工单与注销账号',
  accountMoreMoneyNote: '订单、退款、账号资料、到期提醒、客服工单与注销账号',
  supportTitle: '帮助与客服',
  sendReport: '一键发送问题报告',
  exportReport: '导出问题报告',
  // The text makes a promise about the report's contents, which has to stay true when something is
  // added to the report. Don't send it through userMessage: the letters and slashes of a path fail
  // the plain-Chinese check there.
  reportExported: (filePath: string) =>
    `问题报告已导出：${filePath}。可直接通过微信发给售后，不包含接口密钥、录音或完整转写。`,
  contact: '联系客服',
  company: '砚川拾光',
  /** Under a reserved domain: a release sets its own here. */
  complaintAddress: 'jubao@tingfan.example',
  virtualAudioCredit: '虚拟声卡由 VB-Audio 提供（donationware），https://vb-audio.com/Cable/',
  version: '版本',
  supportUnavailable: '请联系客服协助进入支持模式',

  // First-time preparation
  steps: ['登录账号', '选择语言', '准备声音', '直播接入（可选）'],
  next: '继续',
  previous: '上一步',
  setupLanguage: '想翻译成哪种语言？',
  moreLanguages: '更多语言',
  setupPrepare: '准备麦克风和字幕',
  setupPrepareNote: '可以先进入本机翻译，开始时自动准备声音；直播软件接入可稍后完成。',
  prepare: '开始准备',

  // Routing steps, voice roles and routing guide
  routeTitle: '接入声音和字幕',
  routeNote: '沿用直播软件现有的声音来源，加入汀帆同传播放的译音。',
  voiceRolesTitle: '声音怎么走',
  voiceRoleSpeak: '你说话',
  // Expects a name to show; for the system default there is defaultMicrophone. An empty one would
  // leave nothing after the colon.
  voiceRoleSpeakValue: (microphone: string) => `麦克风：${microphone}`,
  // Both parameters are strings, so swapping them still compiles. The spoken language comes first:
  // 中文 and 英语 give "把你的中文翻成英语".
  voiceRoleSpeakNote: (spoken: string, language: string) => `汀帆只听这个麦克风，把你的${spoken}翻成${language}。`,
  voiceRoleAudience: '观众听到',
  // The union admits just the two words that fit the sentence: 译音 for the translated voice, 原声 for
  // the seller's own.
  voiceRoleAudienceValue: (device: string, sound: '译音' | '原声') => `汀帆的${sound}从「${device}」放出`,
  // Here the device is the second choice, for software that can't capture one application. This
  // advice to mute the microphone contradicts routeOwnVoice, which applies when there is no
  // translated voice, so the two must not be shown together.
  voiceRoleAudienceNote: (device: string, spoken: string) =>
    `在直播软件里采集「汀帆同传」的应用声音；没有这个选项时，采集「${device}」。直播软件里原来的麦克风来源要静音，观众才不会同时听到${spoken}。`,
  voiceRoleAudienceOwnVoice: '你的原声，没有译音。',
  voiceRoleYou: '你听到',
  voiceRoleYouVirtual: '虚拟声卡里的声音你自己听不到，这是正常的；想自己听，在直播软件里打开这个声音的监听。',
  // The counterpart of voiceRoleYouVirtual, for a device that can be heard in the room, where the
  // microphone may pick the translation up again.
  voiceRoleYouSpeaker: (device: string) =>
    `译音也会从「${device}」放出来，你自己听得到；戴耳机可以避免译音又被麦克风收进去。`,
  copyDeviceName: '复制设备名',
  copied: '已复制',
  defaultMicrophone: '系统默认麦克风',
  routeMicStep: '采集汀帆同传播放的声音',
  routeSubtitleStep: '添加窗口采集，选择「汀帆同传字幕」',
  routeMicDetail:
    '若支持应用声音采集，选择汀帆同传；否则采集汀帆同传使用的电脑声音输出。将直播软件中原来的麦克风来源静音，保留汀帆同传收音。',
  routeWholeComputer: '采集电脑声音，观众也会听到微信通话等所有声音。',
  // Needs the recording end of a virtual cable, not the end that the sound is played to: with
  // VB-Cable, playback goes to CABLE Input, and a microphone list offers CABLE Output.
  routeOtherEnd: (device: string) => `直播软件只能选麦克风时，选「${device}」。`,
  /** Most streaming software records the computer's sound from the start. */
  routeComputerSound:
    '汀帆同传和电脑声音（如 OBS 的「桌面音频」）只采集一个，另一个静音，否则译音有两遍。电脑声音含微信通话。',
  routeSubtitleDetail: '把字幕窗口放在直播画面中合适的位置',
  routeSubtitleClosed: '字幕窗现在关着，直播软件里找不到它。',
  routeOwnVoice: '直播软件里的麦克风不要静音',
  routeOwnVoiceDetail: '现在没有译音。观众要靠直播软件里原来的麦克风来源听到你的声音。',
  routeManual: '通过直播软件的试听或录制确认收到译音。',
  routeDone: '我已听到译音',
  routeGuideTitle: '把译音和字幕送进直播软件',
  routeGuideNote: '本页用于把译音和字幕送进直播软件；仅本机使用不需要真实接入。',
  routeGuideAudioTitle: '采集汀帆播放的译音',
  routeGuideSubtitleTitle: '采集「汀帆同传字幕」窗口',
  // Stands in for the picture, so it must describe the same choices as the picture. The software's
  // name is only inserted, with no special case for OBS.
  routeGuideAudioAlt: (software: string) =>
    `${software} 声音接入操作示意：选择汀帆应用音频，或选择汀帆使用的电脑声音输出。`,
  // Follows the steps in their order: add the window capture, choose the subtitle window, place it
  // in the scene.
  routeGuideSubtitleAlt: (software: string) =>
    `${software} 字幕接入操作示意：添加窗口采集，选择汀帆同传字幕，在直播画面中摆放字幕。`,
  // The comparison is exact: any name other than "OBS", even "OBS Studio", gets the LIVE Studio
  // text. Further software needs a branch of its own here and in the two functions below that
  // compare the name.
  routeGuideAudioApplication: (software: string) =>
    software === 'OBS'
      ? '在 OBS 的「来源」中添加应用音频采集，选择「汀帆同传」。'
      : '若 LIVE Studio 的声音设置提供应用音频采集，选择「汀帆同传」。',
  // An alternative to the application capture, not an addition: with both active, the audience
  // would hear the translation twice. Only the OBS text has the extra step of adding a source.
  routeGuideAudioFallback: (software: string) =>
    software === 'OBS'
      ? '若没有应用音频采集，添加音频输出采集，选择汀帆正在使用的电脑声音输出。'
      : '若没有应用音频采集，选择汀帆正在使用的电脑声音输出。',
  routeGuideMuteMic: '将直播软件里的原麦克风来源静音，让汀帆继续收音。',
  routeGuideOpenSubtitle: '先在汀帆打开字幕窗。',
  // 汀帆同传字幕 is the window name that the seller looks for in the list. It is repeated in several
  // texts here, so a new window title means changing them all.
  routeGuideSubtitleWindow: (software: string) =>
    software === 'OBS'
      ? '在 OBS 的「来源」中添加窗口采集，选择「汀帆同传字幕」。'
      : '在 LIVE Studio 添加窗口采集，选择「汀帆同传字幕」。',
  routeGuidePlaceSubtitle: '调整字幕在直播画面中的位置和大小。',
  routeGuideCheck: '接入后，用直播软件的试听或录制检查译音和字幕。图为操作示意，菜单名称可能随直播软件版本变化。',
  routeReady: '已确认直播软件收到译音',
  routeReconfirm: '换了声音设备后，需要重新确认',

  // States and general messages
  unknown: '待检查',
  enabled: '已开启',
  disabled: '已关闭',
  working: '正在处理…',
  failed: '操作未完成，请重试；仍有问题请联系客服',
  logoutConfirm: '确认退出当前账号？',
  required: '请填写完整后再保存',
  forgotPassword: '忘记密码',
  positionMiddle: '中间',
  preparationBlocked: '完成需要处理的项目后继续',
} as const;
