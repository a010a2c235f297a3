// Why a start, a pause or a correction has failed. These are the texts of errors, or stand on the message line until the next
// action.

export const SESSION_REFUSALS = {
  /** These two are said when the voice can't speak the opening. It is a service of its own, which new accounts often lack. */
  keyRefusedAtStart:
    '自备接口的密钥被翻译服务拒绝（填错、过期或没有开通语音合成），翻译没有开始。请到服务商的网站核对（豆包不能用火山方舟的密钥），或改用平台服务。',
  quotaSpentAtStart:
    '译音接口欠费、额度用完、没有实名认证，或用得太频繁（如几台电脑同时用），翻译没有开始。请先充值或认证，或在“设置”里改用平台服务，或联系客服。',
  voiceNotConnectedAtStart: '连不上译音服务，翻译没有开始。请检查网络、VPN 和电脑时间后重新开始；仍失败时请联系客服。',
  openingNotSpoken: '开场语音提示未能生成，请重试。',
  microphoneMissing: '没找到实体麦克风，请插好麦克风后重新检测。',
  /** Another one may well be there, such as the laptop's own. */
  chosenMicrophoneMissing: '上次选的麦克风没有接好。请重新插好，或点“重新检测”改用别的麦克风。',
  microphoneSilent: '麦克风没有声音传来。请重新插一下麦克风，或换一个麦克风后再开始。',
  microphoneHangs: '麦克风没有反应。请重新插一下麦克风；仍不行时，请重启电脑后再开始。',
  deviceListHangs: '读不到声音设备，可能是摄像头或虚拟摄像头卡住了。请关闭虚拟摄像头，或重启电脑后再开始。',
  outputMissing: '没找到上次使用的声音输出设备，观众会听不到译音。请接好设备，或重新选择译音输出，再开始翻译。',
  outputCannotOpen: '所选同传声音输出设备无法打开；请检查虚拟音频设备后重试，平台直播不受影响',
  outputCannotStart: '同传声音播放通道无法启动；请检查输出设备后重试，平台直播不受影响',
  serviceBusy: '正在保存或检查服务，请稍候再开始。',
  stopUnconfirmed: '译音与字幕已停止，但软件没有确认本场已结束。可以直接重新开始；如果无法开始，请重新打开软件。',
  pauseFailed: '暂停翻译未能安全完成，请使用“停止直播翻译”结束本场软件会话。',
  resumeFailed: '继续翻译失败，可稍后重试。',
  resumedWhileReconnecting: '已恢复收音，翻译接口正在限定次数内重连；只处理恢复后的新口播。',
  platformCannotPause: '平台接口暂不支持暂停恢复。如需重连，请停止直播翻译，完成结算后重开。',
  correctionWithoutSession: '请先开始千问真实同传，再提交本场纠错。',
  correctionOnPlatform: '平台接口请先停止并完成结算，更新词典后重新开播；本场不会复用已消费的连接票据。',
  correctionIncomplete: '请填写需要纠正的中文和以后希望采用的译法。',
  correctionUnsupported: '当前翻译服务不支持直播中自动切换译法会话',
  correctionNotReady: '真实翻译会话尚未准备好',
  correctionUnderWay: '另一个会话交接正在进行，请稍候',
  correctionRefused: '翻译服务没有接受新的译法，翻译照旧继续。请过一会儿再试。',
  correctionNeedsPause: '主播语音或云端译文尚未收尾，请停顿片刻后再提交纠错',
} as const;
