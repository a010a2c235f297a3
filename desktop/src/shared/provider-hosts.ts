// The hosts that the speech providers publish for their services.

export const PROVIDER_HOSTS = Object.freeze({
  dashscopeMainland: 'dashscope.aliyuncs.com',
  dashscopeInternational: 'dashscope-intl.aliyuncs.com',
  /** Every Alibaba Cloud workspace has its regional realtime host below this. */
  dashscopeWorkspaceSuffix: '.maas.aliyuncs.com',
  volcengineSpeech: 'openspeech.bytedance.com',
});
