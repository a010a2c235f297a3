// The eight steps over the workbench, for a page that has no shell.
import { readPageMark } from '../../state/page-marks.ts';
import type { ShellPorts } from '../shell-ports.ts';
import { createOnboardingTour, type OnboardingTour, type TourStep } from './onboarding-tour.ts';

type Ports = Pick<ShellPorts, 'elements' | 'state' | 'messages' | 'account' | 'workbench'>;

function workbenchSteps({ elements, messages, account, workbench }: Ports): TourStep[] {
  // Typed as `false`, so that a prepare function can show its reason and refuse the step in one
  // return.
  function refuse(reason: string): false {
    messages.showWorkbenchMessage(reason, 'normal');
    return false;
  }

  function showSetup(): boolean {
    workbench.showWorkspace('setup');
    return true;
  }

  function showAudio(): boolean {
    // Edits matter only while the service section is open and the user's own keys are in use;
    // otherwise the step goes ahead.
    const editingOwnKeys = readPageMark('settings-section') === 'service' && !account.isPlatformSource();
    if (editingOwnKeys && account.hasUnsavedConnectionEdits())
      return refuse('翻译服务有未保存的修改，请先保存服务，或跳过指引后取消修改。');
    // The section comes first: if it refuses to change, the workspace is not switched either and
    // the tour stays where it is.
    return workbench.showSettingsSection('audio') && showSetup();
  }

  function showAudioOutput(): boolean {
    if (!showAudio()) return false;
    // The select may sit in a collapsed group, where it would have no size to highlight.
    elements.output.closest('.audio-output-advanced-group')?.setAttribute('open', '');
    return true;
  }

  function showStart(): boolean {
    const view = readPageMark('workspace-view');
    // A successful save leaves the setup view by itself, so this view means that the settings of
    // the step before are not saved yet.
    if (view === 'setup') return refuse('请先点击“保存设置”；保存成功回到工作台后，再继续指引。');
    if (view === 'ended') workbench.showWorkspace('anchor');
    return true;
  }

  // The numbers in the titles are written by hand and start at the second entry, so '1.' appears
  // on the card as 2 / 8. Adding or moving a step means renumbering them.
  return [
    {
      target: '#onboarding-button',
      title: '跟着高亮，准备第一次同传',
      text: '我们会带你找到登录、翻译服务、麦克风和声音输出。随时可以跳过，以后点这里重新查看；指引不会自动开始翻译。',
    },
    {
      target: '#header-membership-button',
      title: '1. 先登录会员',
      text: '点击这里登录；还没有账号时可选择注册。已登录可以直接下一步。登录和购买都由你自己确认。',
    },
    {
      target: '[data-settings-target="service"]',
      title: '2. 配好翻译服务',
      text: '点击“翻译服务”，选择豆包或千问，按页面提示保存服务。使用平台服务时无需填写个人密钥；已有可用服务可以继续。保存或测试由你点击。',
      prepare: showSetup,
    },
    {
      target: '#device-button',
      title: '3. 检查麦克风',
      text: '点击“检查麦克风”，允许收音，再在上方选择主播使用的麦克风。说一句话，确认电平条会动；这一步不会开始同传。',
      prepare: showAudio,
    },
    {
      target: '#language-select',
      title: '4. 选择观众听的语言',
      text: '在这里选择目标语言，例如英语。声音选项会随服务和语言变化；只支持文字的语言会有提示。',
      prepare: showAudio,
    },
    {
      target: '#output-select',
      title: '5. 让观众收到译音',
      text: '先选择已有的耳机或扬声器播放译音。直播软件采集汀帆同传播放的声音，并将原麦克风来源静音；通过试听或录制确认收到译音。虚拟设备混音是可选接入方式。',
      prepare: showAudioOutput,
    },
    {
      target: '#save-button',
      title: '6. 保存你的设置',
      text: '点击高亮的“保存设置”。保存成功会回到工作台；失败时请按页面提示修改。接口测试是可选项，会产生真实调用，不会由指引自动执行。',
      prepare: showAudio,
    },
    {
      target: '#start-button',
      title: '7. 开始翻译',
      text: '准备好后，点击“开始翻译”。翻译会持续运行，结束时点击“停止”。如需直播，请在直播软件中确认收到译音和字幕。',
      prepare: showStart,
    },
  ];
}

export function createWorkbenchTour(ports: Ports) {
  // Stays null until the tour is offered; closing before that does nothing.
  let tour: OnboardingTour | null = null;
  return {
    offerOnboardingTour(): void {
      // Creating a tour appends its card to the page and binds the button, so this is meant to run
      // once per page. The session state is passed as a function, to be read afresh at each check.
      tour = createOnboardingTour(workbenchSteps(ports), () => ports.state.live.runningOrStarting);
      tour.offer();
    },
    // Leaves the focus alone, since here the program closes the tour and not the user.
    closeOnboardingTour: () => tour?.close('dismissed', false),
  };
}
